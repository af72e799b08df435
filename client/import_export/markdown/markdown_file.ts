import type { CopiedLine } from "#client/editor/clipboard/copied_lines.ts";
import { replaceInWords } from "#client/editor/clipboard/markdown/words.ts";
import { noteOfLink } from "#client/editor/references/note_links.ts";
import { decodeUri } from "#libs/shared/decode_uri.ts";

/** What stands above the text of a file, between two rows of three hyphens. */
export interface FrontMatter {
  title?: string;
  tags: string[];
  aliases: string[];
}

/** A row of one field: its name, an entry of its list, something further in, or a remark. */
const fieldRow = /^(?:([\p{L}\p{N}_"'][\p{L}\p{M}\p{N}_ .'"-]*?)[ \t]*:(?:[ \t].*)?|\s.*|-(?:[ \t].*)?|#.*|)$/u;

/** `fields`: what else stands there, each behind a blank row. It means nothing here, and was written all the same. */
export function readFrontMatter(text: string): { frontMatter: FrontMatter; fields: string; body: string } {
  const [whole, head] = /^\uFEFF?---[ \t]*\r?\n(.*?)\r?\n---[ \t]*(?:\r?\n|$)/s.exec(text) ?? [];
  const frontMatter: FrontMatter = { tags: [], aliases: [] };
  const rows = head?.split(/\r?\n/).map((row) => fieldRow.exec(row)) ?? [];
  // Between two dividers people write texts too.
  if (whole === undefined || !rows[0]?.[1] || rows.includes(null)) return { frontMatter, fields: "", body: text };
  const found: { name: string; rows: string[] }[] = [];
  for (const [row, name] of rows as RegExpExecArray[]) {
    if (name) found.push({ name: unquoted(name).toLowerCase(), rows: [row] });
    else if (row.trim()) found.at(-1)!.rows.push(row);
  }
  const others = found.filter(({ name, rows: [first, ...listed] }) => {
    const inRow = first!.slice(first!.indexOf(":") + 1);
    const values = () =>
      (listed.length > 0 ? listed.map((row) => row.replace(/^[ \t]*-[ \t]+/, "")) : splitList(inRow))
        .map(unquoted)
        .filter((value) => value !== "");
    if (name === "title" && listed.length === 0) frontMatter.title = unquoted(inRow) || undefined;
    else if (/^tags?$/.test(name)) frontMatter.tags.push(...values().map((tag) => tag.replace(/^#/, "")));
    else if (/^alias(es)?$/.test(name)) frontMatter.aliases.push(...values());
    else return true;
    return false;
  });
  const fields = others.map((field) => field.rows.join("\n")).join("\n\n");
  return { frontMatter, fields, body: text.slice(whole.length) };
}

export function writeFrontMatter({ title, tags, aliases }: FrontMatter): string {
  const listOf = (name: string, values: readonly string[]) =>
    values.length > 0 ? `${name}:\n${values.map((value) => `  - ${quoted(value)}\n`).join("")}` : "";
  const fields = (title ? `title: ${quoted(title)}\n` : "") + listOf("tags", tags) + listOf("aliases", aliases);
  return fields && `---\n${fields}---\n\n`;
}

function quoted(text: string): string {
  const quote = text.includes('"') ? "'" : '"';
  return quote + text.replace(/\s+/g, " ") + quote;
}

/** "Berg, Anna" is one name. */
const splitList = (text: string) =>
  text
    .trim()
    .replace(/^\[(.*)\]$/, "$1")
    .match(/\s*(?:"[^"]*"|'[^']*')\s*(?=,|$)|[^,]+/g) ?? [];
const unquoted = (text: string) =>
  text
    .trim()
    .replace(/^(["'])(.*)\1$/, "$2")
    .trim();

/** Many files begin with their own name as a heading above all else. It stands over the document already. */
export function withoutTitle(lines: readonly CopiedLine[], title: string): readonly CopiedLine[] {
  const [first, ...others] = lines;
  const isTitle = first?.kind?.headingLevel === 1 && !first.value && first.key.length === 1 && first.key[0] === title;
  return isTitle && others.length === 0 ? first.children : lines;
}

/** Links to a heading name it as most programs do: "#the-second-one-1". Call it for each heading of a file, in order. */
export function headingNames(): (heading: string) => string {
  const counts = new Map<string, number>();
  return (heading) => {
    const words = heading.replace(/\]\([^)]*\)/g, "").toLowerCase();
    const name = words
      .replace(/[^\p{L}\p{M}\p{N}_ -]/gu, "")
      .trim()
      .replaceAll(" ", "-");
    let free = name;
    let count = counts.get(name) ?? 0;
    // "Example 1" may stand below two that are called "Example".
    while (counts.has(free)) free = `${name}-${++count}`;
    counts.set(free, 0);
    counts.set(name, count);
    return free;
  };
}

/** Two files may have one name, so links are read from where they stand. */
export class FolderPaths {
  private readonly byName = new Map<string, string[]>();
  private readonly byPath: Map<string, string>;
  private readonly byAlias = new Map<string, string>();

  constructor(paths: readonly string[]) {
    this.byPath = new Map(paths.map((path) => [compared(path), path]));
    for (const path of paths) {
      const name = nameOf(compared(path));
      this.byName.set(name, [...(this.byName.get(name) ?? []), path]);
    }
  }

  /** Of two files with one alias, the first has it. */
  addAliases(path: string, aliases: readonly string[]): void {
    for (const alias of aliases.map(compared)) if (!this.byAlias.has(alias)) this.byAlias.set(alias, path);
  }

  /**
   * The file that a link in another one means; some programs write its name alone, and leave the ending out. Without a file of that name,
   * the one that is also called so. `isGuessed`: where the folder that a link names has no such file, the only one of its name is meant.
   */
  find(target: string, from: string, isGuessed = true): string | undefined {
    // Behind a "#" stands a place in the file, but names may have the sign too: "[[C#]]", or "%23" in an address.
    const names: string[] = [];
    for (let end = target.length; end > 0; end = target.lastIndexOf("#", end - 1))
      names.push(decodeUri(target.slice(0, end)));
    for (const name of names) {
      const found = this.findFile(name, from, isGuessed);
      if (found) return found;
    }
    return names.map((name) => this.byAlias.get(compared(name))).find((path) => path !== undefined);
  }

  private findFile(path: string, from: string, isGuessed: boolean): string | undefined {
    if (/^[a-z][a-z\d+.-]+:/i.test(path)) return undefined;
    for (const candidate of [path, `${path}.md`]) {
      const found = this.byPath.get(compared(resolved(candidate, from))) ?? this.byPath.get(compared(candidate));
      if (found) return found;
    }
    const named = [path, `${path}.md`].flatMap((each) => this.byName.get(nameOf(compared(each))) ?? []);
    // Some write the way from the folder that was chosen, which is a part of all paths here.
    const end = `/${compared(path).replace(/^[./]*\//, "")}`;
    const meant = named.find((each) => [end, `${end}.md`].some((way) => `/${compared(each)}`.endsWith(way)));
    if (meant || !path.includes("/")) return meant ?? named[0];
    // A heading may have a "/" too, and what stands behind that is no file.
    return isGuessed && named.length === 1 && !path.includes("#") ? named[0] : undefined;
  }
}

/** What is below the page of a file stands in a folder with its name. The nearest comes first. */
export function filesOfFolders(path: string): string[] {
  const folders = path.split("/").slice(0, -1);
  return folders.map((_, i) => `${folders.slice(0, folders.length - i).join("/")}.md`);
}

/** The same for two paths that some system takes for one. */
export const compared = (path: string): string => path.normalize("NFC").toLowerCase();
const nameOf = (path: string) => path.split("/").at(-1)!;

function resolved(target: string, from: string): string {
  const path = target.startsWith("/") ? [] : from.split("/").slice(0, -1);
  for (const part of target.split("/")) {
    if (part === "..") path.pop();
    else if (part !== "." && part !== "") path.push(part);
  }
  return path.join("/");
}

/** A bracket in a name would end the address of a link. */
export const inAddress = (name: string): string =>
  encodeURIComponent(name).replace(/[()]/g, (sign) => (sign === "(" ? "%28" : "%29"));

/** "#[[Two words]]" is a tag, also where its page is one of the files. */
const fileLink =
  /(!?)(?<!#)\[\[([^\]|\n]+?)(?:(\\?\|)([^\]\n]*))?\]\]|(!?)\[((?:!\[[^[\]\n]*\]\([^)\n]*\)|\[[^[\]\\\n]*\]|[^\]\\\n]|\\.)*)\]\(\s*(?:<([^>\n]+)>|((?=[^\s)])[^\s()]*(?:(?:[ ](?=[^\s"'=)])|\([^()\n]*\)|\()[^\s()]*)*))(?:\s+(?:"[^"\n]*"|'[^'\n]*'|=\d*x\d*))?\s*\)/
    .source;

export interface LinkTarget {
  address: string;
  /** The link names a place in a file, and says what stands there. */
  isPlace?: boolean;
}

/**
 * Puts addresses that mean something here in the place of those that lead to other files. `targetOf` answers nothing for what
 * leads to none of them.
 */
export function rewriteLinks(text: string, targetOf: (target: string) => LinkTarget | undefined): string {
  return replaceInWords(text, fileLink, ([whole, embeds, name, bar, label, isImage, words, inAngles, bare]) => {
    const found = targetOf((name ?? inAngles ?? bare).trim());
    // What a link shows may be a picture.
    const shown = words?.includes("![") ? rewriteLinks(words, targetOf) : words;
    if (!found) return shown === words ? whole : whole.replace(words, () => shown);
    const { address, isPlace } = found;
    if (name === undefined) return `${isImage}[${shown}](${address})`;
    // Where another program shows a note within this one, its name leads there.
    if (embeds && !noteOfLink(address)) return `![${label ? `${bar}${label}` : ""}](${address})`;
    return `[${label || (isPlace ? "" : name.trim())}](${address})`;
  });
}
