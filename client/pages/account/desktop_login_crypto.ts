import { md5 } from "@noble/hashes/legacy.js";
import { joinedBytes } from "#client/runtime/values/joined_bytes.ts";

/*
 * How a browser hands a sign-in over to the application: encrypted with a key that the application made for this one
 * sign-in. AES-256-CBC in the salted form of OpenSSL, whose tools can read it: the key serves as a passphrase.
 */

const MARKER = new TextEncoder().encode("Salted__");
const SALT_LENGTH = 8;
const KEY_LENGTH = 32;
const VECTOR_LENGTH = 16;

let currentKey: string | undefined;

/** From now on only what is encrypted with this key is taken. */
export function createDesktopLoginKey(): string {
  currentKey = toHex(crypto.getRandomValues(new Uint8Array(32)));
  return currentKey;
}

/** Nothing before the first sign-in that this page has begun. */
export const getDesktopLoginKey = (): string | undefined => currentKey;

/** A link can be opened twice, and by anybody. */
export function takeDesktopLoginKey(): string | undefined {
  const key = currentKey;
  currentKey = undefined;
  return key;
}

/** Ready to stand in an address. */
export async function encryptDesktopLoginToken(text: string, key: string): Promise<string> {
  const salt = crypto.getRandomValues(new Uint8Array(SALT_LENGTH));
  const { aesKey, iv } = await keysFrom(key, salt, "encrypt");
  const encrypted = await crypto.subtle.encrypt({ name: "AES-CBC", iv }, aesKey, new TextEncoder().encode(text));
  const bytes = joinedBytes(MARKER, salt, new Uint8Array(encrypted));
  return encodeURIComponent(btoa(String.fromCharCode(...bytes)));
}

/** Fails with another key, and when the token was changed. */
export async function decryptDesktopLoginToken(token: string, key: string): Promise<unknown> {
  const bytes = Uint8Array.from(atob(decodeURIComponent(token)), (letter) => letter.charCodeAt(0));
  const salt = bytes.slice(MARKER.length, MARKER.length + SALT_LENGTH);
  const { aesKey, iv } = await keysFrom(key, salt, "decrypt");
  const encrypted = bytes.slice(MARKER.length + SALT_LENGTH);
  const text = await crypto.subtle.decrypt({ name: "AES-CBC", iv }, aesKey, encrypted);
  return JSON.parse(new TextDecoder("utf-8", { fatal: true }).decode(text));
}

/** OpenSSL's derivation with MD5 and one round. */
async function keysFrom(passphrase: string, salt: Uint8Array, usage: "encrypt" | "decrypt") {
  // The empty one would let everybody in.
  if (!passphrase) throw new Error("There is no key");
  const secret = new TextEncoder().encode(passphrase);
  let derived = new Uint8Array();
  let last = new Uint8Array();
  while (derived.length < KEY_LENGTH + VECTOR_LENGTH) {
    last = Uint8Array.from(md5(joinedBytes(last, secret, salt)));
    derived = joinedBytes(derived, last);
  }
  const aesKey = await crypto.subtle.importKey("raw", derived.slice(0, KEY_LENGTH), "AES-CBC", false, [usage]);
  return { aesKey, iv: derived.slice(KEY_LENGTH, KEY_LENGTH + VECTOR_LENGTH) };
}

const toHex = (bytes: Uint8Array) => [...bytes].map((byte) => byte.toString(16).padStart(2, "0")).join("");
