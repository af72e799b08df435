/*
 * Checks the order in which bytes are read: by their mark, as strict UTF-8, then by a guess from
 * language and signs.
 */
import { expect, test } from "vitest";
import { decodeText } from "./decode_text.ts";

test.each<[string, number[]]>([
  ["UTF-8", [0xef, 0xbb, 0xbf, 0xc3, 0xa9]],
  ["UTF-16", [0xff, 0xfe, 0xe9, 0]],
  ["an old form", [0xe9]],
])("letters with accents in %s", (_, bytes) => {
  expect(decodeText(new Uint8Array(bytes))).toBe("é");
});

// Kana outweigh "en", and accents among Latin letters outweigh "ja" and "ru-RU"; in the "ar" row,
// 0xc3 0xc8 side by side keep windows-1256.
test.each<[string, string, number[]]>([
  ["ru-RU", "мир", [0xec, 0xe8, 0xf0]],
  ["ja", "日本", [0x93, 0xfa, 0x96, 0x7b]],
  ["zh-CN", "中文", [0xd6, 0xd0, 0xce, 0xc4]],
  ["zh-TW", "中文", [0xa4, 0xa4, 0xa4, 0xe5]],
  ["pl", "ł", [0xb3]],
  ["en", "猫 ねこ", [0x94, 0x4c, 0x20, 0x82, 0xcb, 0x82, 0xb1]],
  ["ja", "für", [0x66, 0xfc, 0x72]],
  ["ru-RU", "Größe", [0x47, 0x72, 0xf6, 0xdf, 0x65]],
  ["ar", "père أب", [0x70, 0xe8, 0x72, 0x65, 0x20, 0xc3, 0xc8]],
])("old texts of a computer in %s", (language, text, bytes) => {
  expect(decodeText(new Uint8Array(bytes), language)).toBe(text);
});

test("a text that is cut within a letter stays what it was", () => {
  const text = "Привет, мир";
  // The cut leaves one U+FFFD among ten signs beyond ASCII: 10 * 1 > 10 is false, so it stays
  // UTF-8.
  expect(decodeText(new TextEncoder().encode(`${text}ы`).slice(0, -1))).toBe(`${text}\uFFFD`);
});
