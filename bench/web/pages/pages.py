"""The pages of this folder for uWSGI. What Python has compiled stays in the process, so one class stands for the ten."""
from html import escape


class Section:
    MOST_ROWS = 500

    def __init__(self, title):
        self.title = title
        self.rows = []

    def add(self, name, price):
        if len(self.rows) >= self.MOST_ROWS:
            raise OverflowError(f"The section {self.title} is full")
        self.rows.append({'name': name, 'price': price})
        return self

    def total(self):
        total = 0
        for row in self.rows:
            total += row['price']
        return total

    def show(self):
        text = '<h2>' + escape(self.title) + "</h2>\n<table>\n"
        for row in self.rows:
            text += "<tr><td>%s<td>%.2f\n" % (escape(row['name']), row['price'])
        return text + "<tr><td>Total<td>%.2f\n</table>\n" % self.total()


def hello():
    return "<h1>Hello, world</h1>\n"


def table():
    rows = [{'id': i * 37 % 100, 'name': f'Item <{i}> & "more"', 'price': i * 1.25} for i in range(100)]
    rows.sort(key=lambda row: row['id'])
    lines = [f"<tr><td>{row['id']}<td>{escape(row['name'])}<td>{row['price']:.2f}</tr>\n" for row in rows]
    return "<table>\n" + "".join(lines) + "</table>\n"


def sections():
    parts = []
    for part in range(1, 11):
        section = Section(f"Part {part} of <ten>")
        for row in range(1, 4):
            section.add(f"Item {row} & more", part * 100 + row / 4)
        parts.append(section.show())
    return "".join(parts)


PAGES = {'/hello.py': hello, '/table.py': table, '/application.py': sections}


def application(request, start_response):
    start_response('200 OK', [('Content-Type', 'text/html; charset=UTF-8')])
    return [PAGES[request['PATH_INFO']]().encode()]
