from datetime import datetime, timedelta
from zoneinfo import ZoneInfo


def run():
    day = timedelta(days=1)
    zone = ZoneInfo('America/New_York')
    for _ in range(1000000):
        text = (datetime.fromisoformat('2021-07-15T12:34:56+02:00') + day).astimezone(zone).isoformat()
    return text


print('Python', run())
