/** Models like to wrap what they write. The end may be missing. */
export const stripCodeFences = (reply: string): string => reply.trim().replace(/^```\w*\s*|\s*```$/g, "");

/** The value of a whole reply. Throws for any other. */
export const jsonOfReply = (reply: string): unknown => JSON.parse(stripCodeFences(reply));

/** The value of a whole reply, also when it was cut and only closing braces are missing. Throws for any other. */
export function fuzzyParseJSON(text: string): any {
  for (let added = 0; ; added++) {
    try {
      return JSON.parse(text + "}".repeat(added));
    } catch (error) {
      if (added === 10) throw error;
    }
  }
}

/** The first list or record of a reply: also of one that still grows, was cut off, or has words around it. */
export function parsePartialJson(text: string): unknown {
  let at = text.search(/[[{]/);
  return at < 0 ? undefined : readValue(0);

  function nextSign(): string | undefined {
    while (/[\s,:]/.test(text[at] ?? "")) at++;
    return text[at];
  }

  function readValue(depth: number): unknown {
    const sign = nextSign();
    if (sign === '"') return readText();
    if (depth > 50 || (sign !== "[" && sign !== "{")) return readWord();
    const list: unknown[] = [];
    const entries: [string, unknown][] = [];
    const end = sign === "[" ? "]" : "}";
    for (at++; nextSign() !== end && at < text.length; ) {
      const key = sign === "{" && text[at] === '"' ? readText() : "";
      const value = nextSign() === end ? undefined : readValue(depth + 1);
      if (value === undefined) continue;
      list.push(value);
      entries.push([key, value]);
    }
    at++;
    return sign === "[" ? list : Object.fromEntries(entries);
  }

  function readWord(): unknown {
    const word = /^[^\s,\]}]*/.exec(text.slice(at, at + 40))![0];
    at += word.length || 1;
    // It may go on.
    if (at >= text.length) return undefined;
    return /^(-?\d+(\.\d+)?(e[+-]?\d+)?|true|false|null)$/i.test(word) ? JSON.parse(word.toLowerCase()) : undefined;
  }

  function readText(): string {
    let read = "";
    for (at++; at < text.length && text[at] !== '"'; at++) {
      const rest = text[at] === "\\" ? text.slice(at + 1, at + 16) : "";
      const escaped = /^(?:["\\/bfnrt]|u[\da-f]{4})/i.exec(rest)?.[0];
      // Models write "\frac" with one backslash, which means a form feed.
      if (!escaped || (isInFormula(read) && latexCommand.test(rest))) read += text[at];
      else {
        read += JSON.parse(`"\\${escaped}"`);
        at += escaped.length;
      }
    }
    at++;
    return read;
  }
}

const isInFormula = (text: string) =>
  text.split("$").length % 2 === 0 || text.lastIndexOf("\\(") > text.lastIndexOf("\\)");
const latexCommand =
  /^(?:b(?:ar|egin|eta|ig|inom|ot|oldsymbol|ullet)|f(?:orall|rac)|n(?:abla|eq?|eg|i|ot|otin|u)|r(?:angle|ho|ight\w*)|t(?:an|anh|au|ext\w*|heta|ilde|imes|o))(?![a-z])/i;
