/*
 * Turns the bookmarks of a PDF or the headings of an article into one flat list of items, and
 * shows that list with chapters that open and close. The tree survives only as the `level` of each
 * item, so a parent is found by looking back to the last item of a lower level.
 * `useLearningPageOutline` makes the list, and `SourceOutline` works out from the levels what
 * counts as a chapter. Items carry their own `open`, so the view need not know what kind of source
 * they came from.
 */
import { type ReactElement, useMemo, useState } from "react";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { translate } from "#client/runtime/translate.ts";
import { IconButton } from "#client/ui/controls/button.tsx";
import { useAsync } from "#client/ui/hooks/use_async.ts";
import { ChevronDownIcon, ChevronRightIcon, CopyReferenceIcon } from "#client/ui/icons/icons.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { type PdfBookmark, sourceOnScreen, sourceReading } from "../../needs.ts";

export interface OutlineItem {
  title: string;
  page?: number;
  /** 0 at the top. */
  level: number;
  /** Brings its place in the source into view. Nothing where it leads nowhere. */
  open?(): void;
}

/** A PDF's own table of contents, or the headings of an article, item by item. Null for a source without one. */
export function useLearningPageOutline(source: ZibObject): readonly OutlineItem[] | null | undefined {
  return useAsync(async () => {
    const { Link, UploadedFile } = BuiltInPowerupCode;
    // An uploaded file wins over a link where a source has both. With neither, nothing is read and
    // the answer is null.
    const read = source.hasPowerup(UploadedFile) ? readBookmarks : source.hasPowerup(Link) ? readHeadings : undefined;
    const items = (await read?.(source)) ?? [];
    // Null says that the source was looked at and has no contents, which `KeptSummary` tells apart
    // from undefined.
    return items.length > 0 ? items : null;
  }, [source]);
}

async function readBookmarks(pdf: ZibObject): Promise<OutlineItem[]> {
  const opened = await sourceReading().openPdf?.(pdf);
  try {
    const { bookmarks = [] } = (await opened?.readStructure()) ?? {};
    return inOrder(bookmarks).map((item) => {
      const { page } = item;
      // An entry without a page gets no `open`, and its button is disabled.
      return page === undefined ? item : { ...item, open: () => void sourceReading().openAtPage(pdf, page) };
    });
  } finally {
    // The document is closed even where its structure cannot be read, and the error still goes on
    // to the caller.
    opened?.close();
  }
}

async function readHeadings(article: ZibObject): Promise<OutlineItem[]> {
  const headings = await sourceOnScreen().headingsOf(article);
  // Pages leave out levels, for the look of it.
  const levels = [...new Set(headings.map(({ level }) => level))].sort();
  // Headings of levels 2, 4 and 2 become 0, 1 and 0, so the indent has no gaps.
  return headings
    .map(({ title, level }, index) => ({
      ...{ title, level: levels.indexOf(level) },
      // The index is the place in the full list of `headingsOf`. Headings without a title are
      // therefore dropped after this step, not before, or later items would lead to the wrong
      // place.
      open: () => void sourceOnScreen().showHeading(article, index),
    }))
    .filter(({ title }) => title);
}

/**
 * Depth first: a bookmark comes directly before its own entries, one level deeper. The chapters
 * below rely on this order.
 */
const inOrder = (bookmarks: readonly PdfBookmark[], level = 0): OutlineItem[] =>
  bookmarks.flatMap(({ title, page, entries }) => [{ title, page, level }, ...inOrder(entries, level + 1)]);

/** The first level with several items: above it stands what holds all of them together. */
function levelOfChapters(outline: readonly OutlineItem[]): number {
  // Levels 0, 1, 1, 2 give 1, as level 0 holds a single item. A chain 0, 1, 2 runs on to the empty
  // level 3 and falls back to 0, as an empty outline does at once. Some level is always empty,
  // which ends the loop.
  for (let level = 0; ; level++) {
    const count = outline.filter((item) => item.level === level).length;
    if (count !== 1) return count === 0 ? 0 : level;
  }
}

/** Leads to the places of its items. Each chapter opens with a press of its own: books have hundreds. */
export function SourceOutline({ outline }: { outline: readonly OutlineItem[] }): ReactElement {
  const [openChapters, setOpenChapters] = useState<ReadonlySet<number>>(new Set());
  const chapterLevel = useMemo(() => levelOfChapters(outline), [outline]);
  let chapter = -1;
  const items = outline.map((item, index) => {
    // Deeper items belong to the last one at or above the chapter level. With levels 0, 1, 2, 1
    // and chapters at 1, the item at index 2 belongs to index 1 and is hidden until 1 is open.
    if (item.level <= chapterLevel) chapter = index;
    // Only a chapter with something beneath it gets the arrow. The last item has no next one,
    // counts as followed by level 0, and gets none.
    const isChapter = item.level === chapterLevel && (outline[index + 1]?.level ?? 0) > chapterLevel;
    return { ...item, index, isChapter, isShown: item.level <= chapterLevel || openChapters.has(chapter) };
  });
  const toggle = (index: number) => {
    // A new set each time, since React takes the same object for no change. `delete` answers false
    // where the chapter was closed, and then it is added.
    const next = new Set(openChapters);
    if (!next.delete(index)) next.add(index);
    setOpenChapters(next);
  };
  // Takes the whole outline, closed chapters too, as a Markdown list with two spaces for each
  // level.
  const text = useMemo(
    () => outline.map(({ title, level }) => `${"  ".repeat(level)}- ${title}`).join("\n"),
    [outline],
  );
  const copy = async () => {
    await navigator.clipboard.writeText(text);
    toast.success(translate("Copied to clipboard"));
  };
  return (
    <section className="group/outline" aria-label={translate("Contents")}>
      <div className="mb-1 flex h-7 items-center justify-between">
        <h2 className="font-semibold text-md">{translate("Contents")}</h2>
        <IconButton
          icon={CopyReferenceIcon}
          size="small"
          label={translate("Copy")}
          className="opacity-0 focus-visible:opacity-100 group-hover/outline:opacity-100"
          onClick={() => void copy()}
        />
      </div>
      {items
        .filter(({ isShown }) => isShown)
        .map(({ index, isChapter, level, open, page, title }) => (
          <div key={index} className="-mx-2 flex items-center" style={{ paddingInlineStart: level * 14 }}>
            {isChapter ? (
              <IconButton
                icon={openChapters.has(index) ? ChevronDownIcon : ChevronRightIcon}
                size="small"
                label={openChapters.has(index) ? translate("Collapse") : translate("Expand")}
                aria-expanded={openChapters.has(index)}
                onClick={() => toggle(index)}
              />
            ) : (
              <span className="w-6 shrink-0" />
            )}
            <button
              type="button"
              disabled={!open}
              className="flex min-w-0 flex-1 items-baseline gap-3 rounded-sm px-1 py-1 text-start text-ui enabled:hover:zq-clr-background-tertiary"
              onClick={open}
            >
              <span className="min-w-0 flex-1 truncate">{title}</span>
              {page !== undefined && (
                <span className="text-sm zq-clr-content-tertiary">{translate("{{page, number}}", { page })}</span>
              )}
            </button>
          </div>
        ))}
    </section>
  );
}
