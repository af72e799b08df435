import type { ReactElement } from "react";
import { findSharedNote } from "#client/editor/note_views/shared_notes.ts";
import { translate } from "#client/runtime/translate.ts";
import { useAsync } from "#client/ui/hooks/use_async.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { pdfPages } from "../needs.ts";
import { NoteName } from "./note_link.tsx";

const [WIDTH, HEIGHT] = [640, 800];
const MOST_KEPT = 12;
/** By document and page. Drawing one takes a moment. */
const drawn = new Map<string, Promise<string | undefined>>();

/** A page as it looks. A press opens it. */
export function PdfPageThumbnail({ zibId, pageNumber }: { zibId: string; pageNumber: number }): ReactElement {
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
  const key = `${zibId} ${page}`;
  const known = drawn.get(key);
  if (known) return known;
  const drawing = findSharedNote(zibId)
    .then((pdf) => pdf && pdfPages().draw(pdf, page, WIDTH, HEIGHT))
    .catch((error) => {
      console.warn("A page could not be drawn", error);
      drawn.delete(key);
      return undefined;
    });
  if (drawn.size >= MOST_KEPT) drawn.delete(drawn.keys().next().value!);
  drawn.set(key, drawing);
  return drawing;
}
