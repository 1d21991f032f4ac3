# Serves the folder that is its argument: to "me" with all rights, and for reading to anybody. With a certificate
# and its key as further arguments it insists on TLS, and takes data only from who resumes the session of the commands.
import sys

from pyftpdlib.authorizers import DummyAuthorizer
from pyftpdlib.handlers import FTPHandler, TLS_DTPHandler, TLS_FTPHandler
from pyftpdlib.servers import FTPServer


class ResumingDTPHandler(TLS_DTPHandler):
    def handle_ssl_established(self):
        if self.socket.master_key() != self.cmd_channel.socket.master_key():
            self.handle_failed_ssl_handshake()


if len(sys.argv) > 2:
    FTPHandler = TLS_FTPHandler
    FTPHandler.dtp_handler = ResumingDTPHandler
    FTPHandler.certfile, FTPHandler.keyfile = sys.argv[2:]
    FTPHandler.tls_control_required = FTPHandler.tls_data_required = True
FTPHandler.authorizer = DummyAuthorizer()
FTPHandler.authorizer.add_user("me", "p@ss", sys.argv[1], perm="elradfmw")
FTPHandler.authorizer.add_anonymous(sys.argv[1])
FTPHandler.auth_failed_timeout = 0.001
server = FTPServer(("127.0.0.1", 0), FTPHandler)
print("%s:%d" % server.address, flush=True)
server.serve_forever()
