import { expect, test } from "vitest";
import { planUsersCsv, readEmailList } from "./email_list.ts";

test("addresses are told from what is none, without the blanks around them", () => {
  expect(readEmailList(" a@x.org \n\nAda\r\na@x.org, b@x.org\nb@x.org")).toEqual({
    valid: ["a@x.org", "b@x.org"],
    invalid: ["Ada", "a@x.org, b@x.org"],
  });
});

test.each([
  ["nobody", [], "userName,email\n"],
  ["a name with a comma", [{ userName: "Doe, Jane", email: "j@x.y" }], 'userName,email\n"Doe, Jane",j@x.y'],
  [
    "a name with quotes, and one that is missing",
    [{ userName: 'Jane "J"', email: "j@x.y" }, { email: "k@x.y" }],
    'userName,email\n"Jane ""J""",j@x.y\n,k@x.y',
  ],
])("the list of %s", (_, users, expected) => expect(planUsersCsv(users)).toBe(expected));
