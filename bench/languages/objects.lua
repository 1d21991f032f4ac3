local Account = {}
Account.__index = Account
function Account.new(class) return setmetatable({balance = 0, entries = 0}, class) end
function Account:deposit(amount)
    self.balance = self.balance + amount - self:fee(amount)
    self.entries = self.entries + 1
end
function Account:get_balance() return self.balance end
function Account:get_entries() return self.entries end

local Free = setmetatable({}, Account)
Free.__index = Free
function Free:fee(amount) return 0 end

local Costly = setmetatable({}, Account)
Costly.__index = Costly
function Costly.new(percent)
    local self = Account.new(Costly)
    self.percent = percent
    return self
end
function Costly:fee(amount) return amount >= 100 and self.percent or 1 end

local accounts = {[0] = Account.new(Free), Costly.new(2), Costly.new(5)}
for i = 0, 1499999 do accounts[i % 3]:deposit(i % 200) end
for i = 0, 2 do print(accounts[i]:get_balance() .. " " .. accounts[i]:get_entries()) end
