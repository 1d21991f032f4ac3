--[[
 * A part of the catalogue: its rows in the order in which they were added.
 ]]
SectionNUMBER = setmetatable({}, Countable)
do
    SectionNUMBER.MOST_ROWS = 500

    SectionNUMBER.title = nil
    SectionNUMBER.rows = {}

    function SectionNUMBER:construct(title)

        self.title = title
    end

    --[[
     * Adds a row at the end.
     *
     * @throws LengthException when the section is full
     ]]
    function SectionNUMBER:add(name, price)

        if count(self.rows) >= SectionNUMBER.MOST_ROWS then
            error(LengthException.new("The section " .. self.title .. " is full"))
        end
        self.rows[#self.rows + 1] = {name = name, price = price}
        return self
    end

    function SectionNUMBER:count()

        return count(self.rows)
    end

    --[[
     * The first row of that name, or null.
     ]]
    function SectionNUMBER:find(name)

        for _, row in ipairs(self.rows) do
            if row['name'] == name then
                return row
            end
        end
        return nil
    end

    function SectionNUMBER:total()

        local total = 0
        for _, row in ipairs(self.rows) do
            total = total + row['price']
        end
        return total
    end

    function SectionNUMBER:show()

        -- Names come from the visitors.
        local text = '<h2>' .. htmlspecialchars(self.title) .. "</h2>\n<table>\n"
        for _, row in ipairs(self.rows) do
            text = text .. string.format("<tr><td>%s<td>%.2f\n", htmlspecialchars(row['name']), row['price'])
        end
        return text .. string.format("<tr><td>Total<td>%.2f\n</table>\n", self:total())
    end
end
