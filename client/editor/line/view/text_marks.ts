import { RichTextMark, type RichTextMarks } from "#client/records/rich_text.ts";
import { EMPTY_ITEM_PLACEHOLDER, isWorkInProgress, type TextItem } from "../items/items.ts";

const classByMark = Object.entries(RichTextMark).map(
  ([name, mark]) => [mark, `mark-${name.toLowerCase().replaceAll("_", "-")}`] as const,
);

/** Shows the marks of a text: as classes, and colours by their number or as a value of their own. */
export function drawTextMarks(leaf: HTMLElement, item: TextItem): void {
  const classes = ["linear-editor-item"];
  for (const [mark, className] of classByMark) if (item[mark]) classes.push(className);
  if (isWorkInProgress(item)) classes.push(...workInProgressClasses(item));
  const isOnlyTrigger = item.workInProgressSlashCommand && /^[^\p{L}\p{N}\s]+$/u.test(item.text);
  if (item.text === EMPTY_ITEM_PLACEHOLDER || isOnlyTrigger) classes.push("is-empty");
  if (item.decorations) classes.push(...item.decorations);
  const className = classes.join(" ");
  if (leaf.className !== className) leaf.className = className;
  drawColor(leaf, "highlight", item[RichTextMark.HIGHLIGHT]);
  drawColor(leaf, "color", item[RichTextMark.TEXT_COLOR]);
  drawTarget(leaf, "cloze", item[RichTextMark.CLOZE]);
  drawTarget(leaf, "linkUrl", item[RichTextMark.INLINE_LINK_URL] ?? (item[RichTextMark.DEPRECATED_LINK] && item.url));
  drawTarget(leaf, "linkZib", item[RichTextMark.INLINE_LINK]);
}

/** Whether a stretch of inline code ends between the two: bold code goes on in plain code, a cloze stands alone. */
export function isInlineCodeBoundary(marks: RichTextMarks, neighbour: RichTextMarks | undefined): boolean {
  const { CLOZE, INLINE_CODE, INLINE_LINK, INLINE_LINK_URL } = RichTextMark;
  if (!marks[INLINE_CODE]) return false;
  const goesOn = neighbour?.[INLINE_CODE] && !neighbour[CLOZE];
  return !goesOn || Boolean(neighbour[INLINE_LINK] || neighbour[INLINE_LINK_URL]);
}

function workInProgressClasses(item: TextItem): string[] {
  const kind = item.workInProgressZib
    ? "zib"
    : item.workInProgressTag
      ? "tag"
      : item.workInProgressPortal
        ? "portal"
        : "command";
  return ["work-in-progress", `work-in-progress-${kind}`];
}

function drawColor(leaf: HTMLElement, name: "highlight" | "color", value: number | string | undefined): void {
  if (value === undefined && !leaf.hasAttribute(`data-${name}`)) return;
  const isNumber = /^\d+$/.test(String(value));
  // An empty value marks a colour of its own.
  if (value === undefined) leaf.removeAttribute(`data-${name}`);
  else leaf.setAttribute(`data-${name}`, isNumber ? String(value) : "");
  leaf.style.setProperty(`--own-${name}`, value === undefined || isNumber ? "" : String(value));
}

/** Whoever follows links, and who knows more of a cloze, finds them by these. */
function drawTarget({ dataset }: HTMLElement, name: "cloze" | "linkUrl" | "linkZib", target: string | undefined): void {
  if (target) dataset[name] = target;
  else if (name in dataset) delete dataset[name];
}
