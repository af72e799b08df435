/*
 * Checks how DomainError.fromJSON reads error records that are complete, broken or absent.
 */
import { expect, test } from "vitest";
import { DomainError } from "./domain_error.ts";

// Extensions that are text but cannot be parsed become an empty record, while missing ones stay
// undefined. A string in place of the record counts as a record without fields.
test.each([
  [
    { statusCode: "503", code: "BUSY", message: "Later", extensions: '{"a":1}' },
    { statusCode: 503, code: "BUSY", message: "Later", extensions: { a: 1 } },
  ],
  [{ extensions: "{" }, { statusCode: 500, code: "UNKNOWN_ERROR", message: "", extensions: {} }],
  [undefined, { statusCode: 500, code: "UNKNOWN_ERROR", message: "", extensions: undefined }],
  ["<html>", { statusCode: 500, code: "UNKNOWN_ERROR", message: "", extensions: undefined }],
])("an answer's error record %j is read", (json, fields) => {
  const { statusCode, code, message, extensions } = DomainError.fromJSON(json);
  expect({ statusCode, code, message, extensions }).toEqual(fields);
});
