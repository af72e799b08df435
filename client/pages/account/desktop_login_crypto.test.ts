/*
 * Checks the encryption of sign-in tokens against a second decryption built on Node's crypto, so
 * that a mistake shared by both directions of the module would still show. The one test goes
 * through the life of a key: made, used, refused when wrong or empty, and taken last.
 */
import { createDecipheriv, createHash } from "node:crypto";
import { expect, test } from "vitest";
import {
  createDesktopLoginKey,
  decryptDesktopLoginToken,
  encryptDesktopLoginToken,
  takeDesktopLoginKey,
} from "./desktop_login_crypto.ts";

/** As `openssl enc -d -aes-256-cbc -md md5 -base64` does. */
function decryptAsOpenSsl(token: string, passphrase: string): string {
  const bytes = Buffer.from(decodeURIComponent(token), "base64");
  expect(bytes.subarray(0, 8).toString()).toBe("Salted__");
  const salt = bytes.subarray(8, 16);
  const hash = (before: Buffer) => createHash("md5").update(before).update(passphrase).update(salt).digest();
  const first = hash(Buffer.alloc(0));
  // An MD5 digest has 16 bytes: the first two make the 32 of the key, a third the 16 of the
  // vector.
  const second = hash(first);
  const decipher = createDecipheriv("aes-256-cbc", Buffer.concat([first, second]), hash(second));
  return decipher.update(bytes.subarray(16), undefined, "utf8") + decipher.final("utf8");
}

test("a sign-in opens with the key that it was made for, once, and with no other", async () => {
  const key = createDesktopLoginKey();
  const token = await encryptDesktopLoginToken(JSON.stringify("session ü"), key);
  expect(decryptAsOpenSsl(token, key)).toBe('"session ü"');
  expect(await decryptDesktopLoginToken(token, key)).toBe("session ü");
  // No message is named, since a wrong key can fail at the padding, the UTF-8 or the JSON.
  await expect(decryptDesktopLoginToken(token, "another")).rejects.toThrow();
  // A page could encrypt a token of its own with no key at all.
  await expect(encryptDesktopLoginToken("1", "")).rejects.toThrow("There is no key");
  await expect(decryptDesktopLoginToken(token, "")).rejects.toThrow("There is no key");
  expect([takeDesktopLoginKey(), takeDesktopLoginKey()]).toEqual([key, undefined]);
});
