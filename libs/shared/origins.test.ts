/*
 * Tables of addresses pin how origins are read and compared: a served address is first turned back
 * into its stored form, and what has no origin gives an empty string.
 */
import { expect, test } from "vitest";
import { isForeignLocalhostUrl, isSameOriginUrl, originOf } from "./origins.ts";

test.each([
  ["https://a.example:8080/x?y", "https://a.example:8080"],
  ["app://js/main.js", "app://js"],
  ["http://js.kessaro.localhost/main.js", "app://js"],
  ["http://x@local-files.kessaro.localhost/a.svg", "http://local-files.kessaro.localhost"],
  ["http://js.kessaro.localhost@a.example/", "http://a.example"],
  ["data:text/plain,x", ""],
  ["null", ""],
  ["", ""],
])("the origin of %j is %j", (address, origin) => {
  expect(originOf(address)).toBe(origin);
});

test.each([
  ["http://localhost/x", "app://js", false, { same: false, foreign: true }],
  ["http://localhost:3000/x", "app://js", false, { same: false, foreign: false }],
  ["http://localhost/x", "http://localhost", true, { same: false, foreign: true }],
  ["app://js/x", "app://js", false, { same: true, foreign: false }],
])("%s seen from %s", (url, currentOrigin, inPhoneShell, expected) => {
  const address = { url, currentOrigin, inPhoneShell };
  expect({ same: isSameOriginUrl(address), foreign: isForeignLocalhostUrl(address) }).toEqual(expected);
});
