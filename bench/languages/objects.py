class Account:
    def __init__(self):
        self._balance = 0
        self._entries = 0
    def deposit(self, amount):
        self._balance += amount - self.fee(amount)
        self._entries += 1
    def balance(self): return self._balance
    def entries(self): return self._entries

class Free(Account):
    def fee(self, amount): return 0

class Costly(Account):
    def __init__(self, percent):
        super().__init__()
        self.percent = percent
    def fee(self, amount): return self.percent if amount >= 100 else 1

def main():
    accounts = [Free(), Costly(2), Costly(5)]
    for i in range(1500000): accounts[i % 3].deposit(i % 200)
    for account in accounts: print(account.balance(), account.entries())
main()
