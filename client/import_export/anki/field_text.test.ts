import { expect, test } from "vitest";
import { prepareField } from "./field_text.ts";

test("a picture that a field holds whole is a file like others, unless nobody can read it", () => {
  const whole = "data:image/gif;base64,R0lGODlhAQABAAAAACw=";
  const { html, media } = prepareField(`<img src="${whole}"><img src="data:image/gif;base64,?"><img src=a.gif>`);
  expect(media.map(({ name }) => name)).toEqual([whole, "a.gif"]);
  expect(html).toContain('<img src="data:image/gif;base64,?">');
});
