/*
 * Reads the bookmarks of a PDF and shows them as a table of contents whose entries open their
 * page. The hook flattens the tree into a list in reading order, where the level alone still tells
 * the nesting. The component draws from that flat list, and makes the text to copy from it as
 * well.
 */
import { type ReactElement, useMemo } from "react";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { translate } from "#client/runtime/translate.ts";
import { IconButton } from "#client/ui/controls/button.tsx";
import { useAsync } from "#client/ui/hooks/use_async.ts";
import { CopyReferenceIcon } from "#client/ui/icons/icons.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { type PdfBookmark, sourceReading } from "../needs.ts";

/**
 * The level sets the indentation both on the screen and in the copied text.
 */
export interface OutlineItem {
  title: string;
  /**
   * Without a page the entry is still listed, but its button is disabled and no number is shown.
   */
  page?: number;
  /** 0 at the top. */
  level: number;
}

/** A PDF's own table of contents, item by item. Null for a source without one. */
export function useLearningPageOutline(source: ZibObject): readonly OutlineItem[] | null | undefined {
  // Another kind of source is not opened at all. It ends as null, just like a PDF whose list of
  // bookmarks is empty, so callers need one check for both.
  return useAsync(async () => {
    const isPdf = source.hasPowerup(BuiltInPowerupCode.UploadedFile);
    const opened = isPdf ? await sourceReading().openPdf?.(source) : undefined;
    try {
      const { bookmarks = [] } = (await opened?.readStructure()) ?? {};
      return bookmarks.length > 0 ? inOrder(bookmarks) : null;
    } finally {
      // Also runs when reading the structure fails, so that an opened file does not stay open.
      opened?.close();
    }
  }, [source]);
}

/**
 * Puts each entry before its children and these before its next sibling. A chapter with one
 * subsection, followed by another chapter, gives the levels 0, 1, 0.
 */
const inOrder = (bookmarks: readonly PdfBookmark[], level = 0): OutlineItem[] =>
  bookmarks.flatMap(({ title, page, entries }) => [{ title, page, level }, ...inOrder(entries, level + 1)]);

interface SourceOutlineProps {
  source: ZibObject;
  outline: readonly OutlineItem[];
}

/** Leads to the pages of its items. */
export function SourceOutline({ source, outline }: SourceOutlineProps): ReactElement {
  // A list with two spaces for each level, so an entry at level 2 begins with four spaces before
  // its dash. Page numbers are left out.
  const text = useMemo(
    () => outline.map(({ title, level }) => `${"  ".repeat(level)}- ${title}`).join("\n"),
    [outline],
  );
  const copy = async () => {
    // Awaited, so that success is not announced if the clipboard refuses.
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
      {outline.map(({ title, page, level }, i) => (
        <button
          // biome-ignore lint/suspicious/noArrayIndexKey: the contents of a file stay as they are
          key={i}
          type="button"
          disabled={page === undefined}
          style={{ paddingInlineStart: 8 + level * 14 }}
          className="-mx-2 flex w-[calc(100%+16px)] items-baseline gap-3 rounded-sm py-1 pe-2 text-start text-ui enabled:hover:zq-clr-background-tertiary"
          onClick={() => page !== undefined && void sourceReading().openAtPage(source, page)}
        >
          <span className="min-w-0 flex-1 truncate">{title}</span>
          {page !== undefined && (
            <span className="text-sm zq-clr-content-tertiary">{translate("{{page, number}}", { page })}</span>
          )}
        </button>
      ))}
    </section>
  );
}
