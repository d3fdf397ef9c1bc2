"""Shows how other readers see mails: mail_readers.py FOLDER IMAP-PORT PASSWORD

For each file of the folder, in the order of their names, and each reader whose library is installed it writes a line:
the file's name, the reader's letter (odd_mails.h) and the tree of parts, between tabs, with "\\n" for each line break.
The mailbox of "ann" has the same mails in that order."""
import email
import email.message
import imaplib
import pathlib
import re
import sys

try:
    import gi
    gi.require_version("GMime", "3.0")
    from gi.repository import GMime
except (ImportError, ValueError):
    GMime = None
try:
    gi.require_version("Camel", "1.2")
    from gi.repository import Camel, Gio, GLib
except (ImportError, NameError, ValueError):
    Camel = None


def part(media_type, name, body):
    text = body.decode("latin-1").replace("\r\n", "\n").replace("\r", "<CR>").rstrip("\n")
    return media_type.lower() + (" " + name if name else "") + f' "{text}"'


def parts(media_type, children):
    return media_type.lower() + "[" + ", ".join(children) + "]"


def by_python(mail):
    def show(entity):
        if entity.is_multipart():
            return parts(entity.get_content_type(), map(show, entity.get_payload()))
        return part(entity.get_content_type(), entity.get_filename(), entity.get_payload(decode=True) or b"")
    return show(email.message_from_bytes(mail))


def by_gmime(mail):
    def show(entity):
        media_type = entity.get_content_type().get_mime_type()
        if isinstance(entity, GMime.Multipart):
            return parts(media_type, (show(entity.get_part(i)) for i in range(entity.get_count())))
        body = GMime.StreamMem.new()
        if entity.get_content():
            entity.get_content().write_to_stream(body)
        return part(media_type, entity.get_filename(), bytes(body.get_byte_array() or b""))
    parser = GMime.Parser.new_with_stream(GMime.StreamMem.new_with_buffer(mail))
    return show(parser.construct_message(None).get_mime_part())


def by_evolution(mail):
    def show(entity):
        content = entity.get_content()
        if isinstance(content, Camel.Multipart):
            children = (show(content.get_part(i)) for i in range(content.get_number()))
            return parts(content.get_mime_type().split(";")[0], children)
        body = Gio.MemoryOutputStream.new_resizable()
        content.decode_to_output_stream_sync(body, None)
        body.close(None)
        return part(entity.get_content_type().simple(), entity.get_filename(), body.steal_as_bytes().get_data() or b"")
    message = Camel.MimeMessage.new()
    message.construct_from_input_stream_sync(Gio.MemoryInputStream.new_from_bytes(GLib.Bytes.new(mail)), None)
    return show(message)


class Dovecot:
    """As a mail program on IMAP sees what this server has taken apart."""

    def __init__(self, port, password):
        self.server = imaplib.IMAP4("127.0.0.1", port)
        self.server.login("ann", password)
        self.server.select()

    def fetch(self, number, what):
        return self.server.fetch(str(number), f"({what})")[1]

    def show(self, number):
        answer = b"".join(b"\r\n".join(piece) if isinstance(piece, tuple) else piece
                          for piece in self.fetch(number, "BODYSTRUCTURE"))
        return self.show_part(number, self.read(answer[answer.index(b"("):])[0][1], "")

    def read(self, text):
        """The first value of the text, and the rest."""
        text = text.lstrip()
        if text[:1] == b"(":
            values, text = [], text[1:]
            while text.lstrip()[:1] != b")":
                value, text = self.read(text)
                values.append(value)
            return values, text.lstrip()[1:]
        if literal := re.match(rb"{(\d+)}\r\n", text):
            end = literal.end() + int(literal[1])
            return text[literal.end():end].decode("latin-1"), text[end:]
        found = re.match(rb'"((?:[^"\\]|\\.)*)"|[^ ()]+', text)
        value = found[0] if found[1] is None else re.sub(rb"\\(.)", rb"\1", found[1])
        return None if value == b"NIL" else value.decode("latin-1"), text[found.end():]

    def show_part(self, number, structure, place):
        if isinstance(structure[0], list):
            children = [child for child in structure if isinstance(child, list)]
            children = children[:next(i for i, value in enumerate(structure) if not isinstance(value, list))]
            prefix = place + "." if place else ""
            return parts("multipart/" + structure[len(children)],
                         (self.show_part(number, child, prefix + str(i)) for i, child in enumerate(children, 1)))
        entity = email.message.Message()
        entity["Content-Transfer-Encoding"] = structure[5] or "7bit"
        answer = self.fetch(number, f"BODY.PEEK[{place or 1}]")[0]
        entity.set_payload(answer[1].decode("latin-1") if isinstance(answer, tuple) else "")
        # The disposition is the only list in a list behind the part's size.
        disposition = next((value[1] for value in structure[7:] if isinstance(value, list)), None) or []
        names = {disposition[i].lower(): disposition[i + 1] for i in range(0, len(disposition), 2)}
        return part(f"{structure[0]}/{structure[1]}", names.get("filename"), entity.get_payload(decode=True))


def main():
    dovecot = Dovecot(int(sys.argv[2]), sys.argv[3])
    readers = {"P": by_python, "G": GMime and by_gmime, "E": Camel and by_evolution}
    if GMime:
        GMime.init()
    for number, file in enumerate(sorted(pathlib.Path(sys.argv[1]).iterdir()), 1):
        mail = file.read_bytes()
        shown = {letter: reader(mail) for letter, reader in readers.items() if reader}
        shown["D"] = dovecot.show(number)
        for letter, tree in shown.items():
            print(file.name, letter, tree.replace("\n", "\\n"), sep="\t")


main()
