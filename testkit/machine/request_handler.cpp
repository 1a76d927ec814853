#include "testkit/machine/request_handler.h"

#include <cerrno>
#include <sys/ioctl.h>

// GObject's side of a device node: a handler class whose instances pass everything on.

struct RequestHandler
{
    UMockdevIoctlBase parent;
    std::shared_ptr<DeviceNode> *node;
};

struct RequestHandlerClass
{
    UMockdevIoctlBaseClass parent;
};

G_DEFINE_TYPE(RequestHandler, request_handler, UMOCKDEV_TYPE_IOCTL_BASE)

namespace
{

using Keeper = std::shared_ptr<DeviceNode>;

const Keeper &Node(UMockdevIoctlBase *self)
{
    return *reinterpret_cast<RequestHandler *>(self)->node;
}

gboolean HandleIoctl(UMockdevIoctlBase *self, UMockdevIoctlClient *client)
{
    Node(self)->Handle(client);
    return true;
}

void ClientConnected(UMockdevIoctlBase *self, UMockdevIoctlClient *client)
{
    Node(self)->Connected(client);
    // A client object goes when its program closes the node, and also when the program dies.
    g_object_weak_ref(
        G_OBJECT(client),
        [](gpointer data, GObject *gone) {
            const std::unique_ptr<Keeper> node(static_cast<Keeper *>(data));
            (*node)->Vanished(gone);
        },
        new Keeper(Node(self)));
}

void Finalize(GObject *self)
{
    delete reinterpret_cast<RequestHandler *>(self)->node;
    G_OBJECT_CLASS(request_handler_parent_class)->finalize(self);
}

} // namespace

static void request_handler_init(RequestHandler *) {}

static void request_handler_class_init(RequestHandlerClass *type)
{
    type->parent.handle_ioctl = HandleIoctl;
    type->parent.client_connected = ClientConnected;
    G_OBJECT_CLASS(type)->finalize = Finalize;
}

void RecordNode::Handle(UMockdevIoctlClient *client)
{
    const unsigned long request = umockdev_ioctl_client_get_request(client);
    UMockdevIoctlData *argument = umockdev_ioctl_data_resolve(umockdev_ioctl_client_get_arg(client),
                                                              0, _IOC_SIZE(request), nullptr);
    const int error = argument ? Answer(request, argument->data, client) : EFAULT;
    if (error == EAGAIN && Postpone(client, argument))
        return;
    if (argument)
        g_object_unref(argument);
    umockdev_ioctl_client_complete(client, error ? -1 : 0, error);
}

UMockdevIoctlBase *NewRequestHandler(std::shared_ptr<DeviceNode> node)
{
    auto *handler =
        static_cast<RequestHandler *>(g_object_new(request_handler_get_type(), nullptr));
    handler->node = new Keeper(std::move(node));
    return &handler->parent;
}
