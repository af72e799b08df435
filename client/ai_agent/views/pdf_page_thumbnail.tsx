/*
 * Shows a small picture of one PDF page and opens the document at that page when pressed. Pictures
 * are asked for through a map shared by all thumbnails, under a key of document and page. Drawing
 * and opening look the note up separately, so a thumbnail without a picture can still be pressed.
 */
import type { ReactElement } from "react";
import { findSharedNote } from "#client/model/zib/shared_text.ts";
import { translate } from "#client/runtime/translate.ts";
import { PromiseMap } from "#client/runtime/waiting/promise_map.ts";
import { useAsync } from "#client/ui/hooks/use_async.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { pdfPages } from "../needs.ts";
import { NoteName } from "./note_link.tsx";

/**
 * The size asked of `draw`. The width is twice the 320 CSS pixels that `max-w-80` allows at a root
 * size of 16 pixels.
 */
const [WIDTH, HEIGHT] = [640, 800];
const MOST_KEPT = 12;
/** By document and page. Drawing one takes a moment. */
const drawn = new PromiseMap<string, string | undefined>(MOST_KEPT);

/** A page as it looks. A press opens it. */
export function PdfPageThumbnail({ zibId, pageNumber }: { zibId: string; pageNumber: number }): ReactElement {
  // Undefined while drawing and also after a failure. Both show a grey block as high as the
  // picture, so nothing jumps.
  const picture = useAsync(() => pictureOf(zibId, pageNumber), [zibId, pageNumber]);
  const label = translate("Page {{pageNumber}}", { pageNumber });
  const open = async () => {
    const pdf = await findSharedNote(zibId);
    await pdfPages()
      .show(pdf!, pageNumber)
      .catch(() => toast.error(translate("This page could not be opened.")));
  };
  return (
    <button
      type="button"
      data-test="AI Agent Context Widget PDF Page"
      className="w-full max-w-80 overflow-hidden rounded-md border text-start hover:zq-clr-border-strong"
      onClick={() => void open()}
    >
      {picture ? (
        <img src={picture} alt={label} className="h-[196px] w-full object-cover object-top" />
      ) : (
        <span className="block h-[196px] zq-clr-background-secondary" />
      )}
      <span className="block truncate border-t px-3 py-2 text-ui zq-clr-content-secondary">
        <NoteName zibId={zibId} />, {label}
      </span>
    </button>
  );
}

function pictureOf(zibId: string, page: number): Promise<string | undefined> {
  // The size is not part of the key because it is the same for all thumbnails.
  const drawing = drawn.getOrAsk(`${zibId} ${page}`, async () => {
    const pdf = await findSharedNote(zibId);
    return pdf && pdfPages().draw(pdf, page, WIDTH, HEIGHT);
  });
  // Caught outside the map, so the map itself sees the rejection and does not take a failure for a
  // page without a picture.
  return drawing.catch((error) => {
    console.warn("A page could not be drawn", error);
    return undefined;
  });
}
