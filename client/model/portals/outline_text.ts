/*
 * Turns what an outline shows into raw text, Markdown or HTML. The three formats share copyLines,
 * which walks depth first from the root and asks a format's own lineOf for each line. They differ
 * in that function, in the test that leaves children out and in the separator. The walk also maps
 * line numbers, counted from 1, to the Zib and the context it was met in, so that a number in the
 * text leads back to its line.
 */
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { type RichText, RichTextElementKind, RichTextMark } from "#client/records/rich_text.ts";
import { ZibType } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import * as RichTextStore from "../rich_text/rich_text_store.ts";
import { definePortalMethods, type PortalView, type ZibObject } from "../zib/zib_object.ts";

interface CopyOptions {
  depth?: number;
  /** Ends each line with its number in brackets. */
  withLineNumbers?: boolean;
}

interface RawTextOptions extends CopyOptions {
  /** Only the backs of the first line and everything below it, in one line. */
  valueOnly?: boolean;
  filterZib?(zib: ZibObject): boolean;
}

interface MarkdownCopyOptions extends CopyOptions {
  kessaroMarkdownFlavor?: boolean;
  appendZibIdTagToEachBullet?: boolean;
  filterZib?(zib: ZibObject): boolean;
  /** Of references in the lines. */
  hidesZib?(zibId: string): boolean;
  /** Also what somebody has folded: all of it, or the lines of the outline itself. Documents and portals stay as they are shown then. */
  withCollapsed?: true | "lines";
  /** For a page that draws it: code whose lines stand further left than its bullet ends with the first of them. */
  indentsBreaks?: boolean;
}

export interface CopiedOutline {
  text: string;
  zibsByLineNumber: Map<number, { zib: ZibObject; portalId: string }>;
}

/** What an outline shows of a Zib and below it, as text. Load it before. */
export interface OutlineText {
  buildCopyRawText(options?: RawTextOptions): CopiedOutline;
  buildCopyMarkdown(options?: MarkdownCopyOptions): CopiedOutline;
  /** One list item, with a list in it for what is below. */
  buildCopyHtml(options?: Pick<RawTextOptions, "filterZib">): string;
}

declare module "../zib/zib_object.ts" {
  interface PortalView extends OutlineText {}
}

const { Code, Header, Quote, Todo } = BuiltInPowerupCode;
const indent = (depth: number) => "    ".repeat(depth);

definePortalMethods<OutlineText>(
  {},
  {
    buildCopyRawText({ depth = 0, valueOnly = false, withLineNumbers, filterZib } = {}) {
      const lineOf = (zib: ZibObject, lineDepth: number, number: string) => {
        const isFirst = lineDepth === depth;
        // Only the root has the starting depth, so only it is cut down to its back. Without a back
        // it gives an empty text.
        const text = toText(valueOnly && isFirst ? (zib.value ?? []) : zib.getText(), zib);
        return valueOnly ? text + number : `${indent(lineDepth)}- ${text}${number}`;
      };
      return copyLines(this, { depth, withLineNumbers }, lineOf, isCopiedWith(filterZib), valueOnly ? " " : "\n");
    },
    buildCopyMarkdown({
      depth = 0,
      withLineNumbers,
      kessaroMarkdownFlavor,
      appendZibIdTagToEachBullet,
      filterZib,
      hidesZib,
      withCollapsed,
      indentsBreaks,
    } = {}) {
      const lineOf = (zib: ZibObject, lineDepth: number, number: string) => {
        const markdown = RichTextStore.toMarkdown(textAsCode(zib, hidesZib), {
          knowledgeBaseId: zib.owner,
          kessaroMarkdownFlavor,
          hidesZib,
        });
        const id = appendZibIdTagToEachBullet ? ` <ZibId>${zib._id}</ZibId>` : "";
        // Moves further lines of the same Zib under the start of its text: at depth 1 by four
        // spaces of indent and two for the "- ".
        const text = indentsBreaks ? markdown.replaceAll("\n", `\n${indent(lineDepth)}  `) : markdown;
        return `${indent(lineDepth)}- ${markdownPrefix(zib)}${text}${number}${id}`;
      };
      return copyLines(this, { depth, withLineNumbers, withCollapsed }, lineOf, filterZib ?? (() => true), "\n");
    },
    buildCopyHtml({ filterZib } = {}) {
      // Depth of the item written last, whose li is still open. It is -1 before the root.
      let open = -1;
      const lineOf = (zib: ZibObject, depth: number) => {
        // One level deeper opens a list inside the open item. Otherwise the items in between are
        // closed first: from depth 2 to 1, closeHtml(1) ends the inner item and its list, and the
        // last li tag ends the earlier item at depth 1.
        const start = depth > open ? (depth > 0 ? "<ul>" : "") : `${closeHtml(open - depth)}</li>`;
        open = depth;
        return `${start}<li>${RichTextStore.toHTML(textAsCode(zib), { knowledgeBaseId: zib.owner })}`;
      };
      const { text } = copyLines(this, {}, lineOf, isCopiedWith(filterZib), "");
      // The root is written in any case, so open is at least 0 here, and the final tag closes the
      // root's own item.
      return `${text}${closeHtml(open)}</li>`;
    },
  },
);

const closeHtml = (levels: number) => "</li></ul>".repeat(levels);

/**
 * Embedded searches are left out, and so is what the filter answers with false. Without a filter
 * the rest is kept. The root is not asked, as copyLines tests only children.
 */
const isCopiedWith = (filterZib: RawTextOptions["filterZib"]) => (zib: ZibObject) =>
  !zib[ZibFieldKeys.EMBEDDED_SEARCH_ID] && filterZib?.(zib) !== false;

function copyLines(
  root: PortalView,
  { depth = 0, withLineNumbers, withCollapsed }: Pick<MarkdownCopyOptions, "withCollapsed"> & CopyOptions,
  lineOf: (zib: ZibObject, depth: number, number: string) => string,
  isCopied: (zib: ZibObject) => boolean,
  separator: string,
): CopiedOutline {
  const lines: string[] = [];
  const zibsByLineNumber: CopiedOutline["zibsByLineNumber"] = new Map();
  // Portals can show each other.
  const portals = new Set<string>();
  const add = (view: PortalView, lineDepth: number) => {
    const isPortal = view.type === ZibType.PORTAL;
    // A portal met again gives no line at all and uses up no number. Without this, portals that
    // include each other would recurse without end.
    if (isPortal && portals.has(view._id)) return;
    if (isPortal) portals.add(view._id);
    const number = lines.length + 1;
    zibsByLineNumber.set(number, { zib: view.zib, portalId: view.portalId });
    lines.push(lineOf(view.zib, lineDepth, withLineNumbers ? ` [${number}]` : ""));
    // A portal lists its items only in its own context; in the surrounding one it has no visible
    // children. Everything below it then carries that context on.
    const shown = isPortal ? view.portalContext(view._id) : view;
    const isOwnLine = shown.portalId === root.portalId && !shown.zib.isTaggedAsDocument();
    const isUnfolded = withCollapsed && !isPortal && (withCollapsed === true || isOwnLine) && shown.getIsCollapsed();
    // For a collapsed Zib visibleChildrenZib would be empty, so the children are read directly.
    // Their hidden state is not consulted here, only the field that keeps lines out of the editor.
    const children = isUnfolded
      ? shown.childrenZibLazy().filter((child) => !child[ZibFieldKeys.IS_NOT_SHOWN_IN_EDITOR])
      : shown.visibleChildrenZib();
    for (const child of children) {
      if (isCopied(child)) add(child.portalContext(shown.portalId), lineDepth + 1);
    }
  };
  add(root, depth);
  return { text: lines.join(separator), zibsByLineNumber };
}

const toText = (text: RichText, zib: ZibObject, hidesZib?: MarkdownCopyOptions["hidesZib"]) =>
  RichTextStore.toString(text, { knowledgeBaseId: zib.owner, hidesZib });

function textAsCode(zib: ZibObject, hidesZib?: MarkdownCopyOptions["hidesZib"]): RichText {
  // Code becomes a single element with the code mark, so marks within the text are dropped.
  if (!zib.hasPowerup(Code)) return zib.getText();
  const language = zib.getPowerupProperty(Code, PowerupSlotCodes.Code.Language) || undefined;
  return [
    { i: RichTextElementKind.TEXT, text: toText(zib.getText(), zib, hidesZib), [RichTextMark.CODE]: true, language },
  ];
}

function markdownPrefix(zib: ZibObject): string {
  const size = zib.hasPowerup(Header) && (zib.getPowerupProperty(Header, PowerupSlotCodes.Header.Size) ?? "H1");
  if (size) return `${"#".repeat(Number(size.slice(1)) || 1)} `;
  if (zib.hasPowerup(Quote)) return "> ";
  if (!zib.hasPowerup(Todo)) return "";
  return zib.getPowerupProperty(Todo, PowerupSlotCodes.Todo.Status) === "Finished" ? "[x] " : "[ ] ";
}
