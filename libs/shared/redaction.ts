import { launchFacts } from "./launch_facts.ts";

/**
 * Cleans text that leaves the program for diagnostics. Always clean before cutting: half a secret no longer looks like
 * one. The patterns begin where a match must begin, so that a megabyte of unbroken text takes no noticeable time.
 */

const FILTERED = "[Filtered]";
const SECRET_NAME = /token|secret|password|credential|auth|key/i;

/** Without credentials and the queries of addresses, and at most `maxLength` long. */
export function redactDebugText(text: string, maxLength = 2500): string {
  return redactSecrets(text).slice(0, maxLength);
}

/**
 * For logs and debug reports: also without mail addresses, the name of the computer's user, and what the user reads on the web.
 * `context` is what the text was logged under; a plain value that stands under the name of a secret is one.
 */
export function redactDebugInfo(text: string, context = ""): string {
  if (SECRET_NAME.test(context) && /^[^\s{}[\]]{8,}$/.test(text)) return FILTERED;
  return redactSecrets(text)
    .replace(/\beyJ[\w-]+\.[\w-]+(\.[\w-]+)?/g, FILTERED)
    .replace(/(?<![\w.+-])[\w.+-]{1,64}@[\w-]{1,63}(\.[\w-]{1,63})+/g, "[mail]")
    .replace(/((?:[\\/]|%2F)(?:home|Users)(?:[\\/]|%2F)+)(?:(?!%2F)[^\\/\s"'])+/g, "$1[user]")
    .replace(/\b(https?:\/\/[^\s/"'<>]+\/)[^\s"'<>]+/gi, (address, site) => (isOwn(address) ? address : `${site}…`));
}

/** Of the program itself or its backend. */
function isOwn(address: string): boolean {
  const { backendBaseUrl } = launchFacts;
  return (
    /^https?:\/\/(127\.0\.0\.1|([\w-]+\.)*localhost)[:/]/i.test(address) ||
    (backendBaseUrl !== "" && `${address}/`.startsWith(`${backendBaseUrl}/`))
  );
}

function redactSecrets(text: string): string {
  return text
    .replace(/(?<=[a-z0-9+.-])(:\/\/)[^\s/?#]*@/gi, `$1${FILTERED}@`)
    .replace(/(?<=[^\s?"'<>])\?[^\s"'<>]+/g, "")
    .replace(/\b(?:(bearer)|basic)\s+[^\s"'<>;,]+/gi, (_match, bearer) => `${bearer ? "Bearer" : "Basic"} ${FILTERED}`)
    .replace(
      /(?<![\w-])(?=[\w-]*(?:token|secret|password|credential|auth|key))([\w-]+["']?\s*[:=]\s*)("[^"]*"|'[^']*'|[^\s"'<>;,}]+)/gi,
      `$1"${FILTERED}"`,
    );
}

/** The address of a page without what it is asked, and without the titles of notes: of each, only the id behind the last dash is told. */
export function withoutTitles(address: string): string {
  const [place = ""] = address.split(/[?#]/);
  return place.replace(/[^/!()~*_]+-(?=[^-/!()~*_]+)/g, "");
}

const MAX_DEPTH = 8;
const MAX_ENTRIES = 200;

/** The data of a log entry as JSON text, cleaned; nothing when there is none or it cannot be read. */
export function safeStringifyForLog(data: unknown, message = ""): string | undefined {
  try {
    return JSON.stringify(
      typeof data === "string" ? redactDebugInfo(data, message) : toLoggable(data, MAX_DEPTH, new Set()),
    );
  } catch {
    return undefined;
  }
}

function toLoggable(value: unknown, depth: number, parents: Set<object>): unknown {
  if (typeof value === "string") return redactDebugInfo(value);
  if (typeof value === "bigint" || typeof value === "symbol") return String(value);
  if (value === null || typeof value !== "object") return value;
  if (parents.has(value)) return "[Circular]";
  if (depth === 0) return Array.isArray(value) ? `[${value.length} entries]` : "[Object]";
  if (value instanceof Date) return value;
  if (ArrayBuffer.isView(value) || value instanceof ArrayBuffer) return `[${value.byteLength} bytes]`;

  parents.add(value);
  const inner = (entry: unknown) => toLoggable(entry, depth - 1, parents);
  const loggable = Array.isArray(value)
    ? value.slice(0, MAX_ENTRIES).map(inner)
    : Object.fromEntries(
        readEntries(value).map(([key, entry]) => [key, isSecret(key, entry) ? FILTERED : inner(entry)]),
      );
  parents.delete(value);
  return loggable;
}

function isSecret(key: string, value: unknown): boolean {
  return SECRET_NAME.test(key) && (typeof value === "string" || Array.isArray(value));
}

function readEntries(value: object): [string, unknown][] {
  if (value instanceof Error) {
    const { name, message, stack, cause } = value;
    return Object.entries({ ...value, name, message, stack, cause });
  }
  if (value instanceof Map) return [...value].slice(0, MAX_ENTRIES).map(([key, entry]) => [String(key), entry]);
  if (value instanceof Set) return [["entries", [...value].slice(0, MAX_ENTRIES)]];
  return Object.entries(value).slice(0, MAX_ENTRIES);
}
