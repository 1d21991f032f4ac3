from functools import cmp_to_key

def compare(a, b):
    if a['age'] != b['age']: return -1 if a['age'] < b['age'] else 1
    if a['city'] != b['city']: return -1 if a['city'] < b['city'] else 1
    return a['id'] - b['id']

def main():
    random = 7
    people = []
    for i in range(60000):
        random = (random * 1103515245 + 12345) & 0x7fffffff
        people.append({'id': i, 'age': (random >> 8) % 90, 'city': 'city' + str((random >> 16) % 500)})
    people.sort(key=cmp_to_key(compare))
    sum = 0
    for i in range(60000): sum = (sum * 31 + people[i]['id']) % 1000000007
    print(people[0]['id'], people[59999]['city'], sum)
main()
