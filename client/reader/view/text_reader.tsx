/*
 * Fetches the words of a PDF through a worker client and shows them as one scrolling column that
 * can be read aloud. `usePagesOfText` appends the pages in batches, and the reader scrolls to the
 * wanted page once it has come. The `data-page` and `data-place` attributes tie the elements to
 * the data: scrolling, finding the page in view and following the voice all go by them. Leaving
 * for the drawn pages passes the page in view to `showPages`; unmounting stops the voice and
 * destroys the client.
 */
import { type ReactElement, useEffect, useRef, useState } from "react";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { FocusContext, type FocusId } from "#client/records/focus_id.ts";
import { translate } from "#client/runtime/translate.ts";
import { NOT_FOR_UNDO } from "#client/settings/setting_definition.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { EmptyState } from "#client/ui/controls/empty_state.tsx";
import { CenteredSpinner } from "#client/ui/controls/spinner.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { FileIcon, PlayFilledIcon, TextToSpeechIcon } from "#client/ui/icons/icons.ts";
import { readingAloud } from "#client/ui/needs.ts";
import type { SourceViewProps } from "#client/ui/registries/source_views.ts";
import type { DrawingCanvasPDFRasterWorkerClient } from "../raster/raster_worker_client.ts";
import { createInitializedDrawingCanvasPDFRasterWorkerClient } from "../raster/start_raster_client.ts";
import { showAudioPlayback } from "../reader_settings.ts";
import { PdfTextLayout } from "../text/text_layout.ts";
import { ReadingColumn } from "./reading_column.tsx";

/**
 * Pages asked for together. A batch is shown before the next one is asked for.
 */
const PAGES_AT_ONCE = 10;
/**
 * How many more frames repeat the scroll after the first: 3 makes four scrolls in all.
 */
const FRAMES_UNTIL_LAID_OUT = 3;

interface PdfTextReaderProps extends Pick<SourceViewProps, "paneId" | "takesFocus"> {
  pdfZib: ZibObject;
  /** The one that was in view when the pages were left. */
  firstPage: number;
  showPages(firstPage: number): void;
}

/**
 * `pageNumber` counts from 1. `paragraphs` is empty for a page without text and for one whose text
 * could not be fetched.
 */
interface PageOfText {
  pageNumber: number;
  paragraphs: readonly string[];
}

/** The words of a PDF in the type of the notes: they fit any width, and can be listened to. */
export function PdfTextReader({ paneId, pdfZib, showPages, ...props }: PdfTextReaderProps): ReactElement {
  // Kept from the first render. Later values of the prop are ignored, so they cannot scroll the
  // text away under the reader.
  const [firstPage] = useState(props.firstPage);
  const { pages, state } = usePagesOfText(pdfZib);
  // The place of the paragraph being read, as page and index: `3.0` is the first paragraph of page
  // 3. Undefined while nothing is read.
  const [spoken, setSpoken] = useState<string>();
  const scroller = useRef<HTMLDivElement>(null);
  const hasAudio = showAudioPlayback.useHook();
  const key = `pdf:${pdfZib._id}`;
  const focusId: FocusId = [
    { type: FocusContext.WindowManager },
    { type: FocusContext.WindowPane, key: paneId },
    { type: "reader:text", key: pdfZib._id },
  ];

  // Runs when the view goes away or shows another PDF, and stops only the reading begun under this
  // key.
  useEffect(() => () => readingAloud().stop(key), [key]);
  // Pages are appended in order with no gaps, so their count is enough: page 12 is there once the
  // second batch brings it to 20. As a boolean it changes once, and later batches do not start the
  // scroll again.
  const isFirstPageThere = pages.length >= firstPage;
  useEffect(() => {
    if (!isFirstPageThere) return;
    let frame: number;
    const show = (framesLeft: number) => {
      scroller.current?.querySelector(`[data-page="${firstPage}"]`)?.scrollIntoView();
      // The pages above get their real heights once they are near, and push it down.
      if (framesLeft > 0) frame = requestAnimationFrame(() => show(framesLeft - 1));
    };
    show(FRAMES_UNTIL_LAID_OUT);
    return () => cancelAnimationFrame(frame);
  }, [isFirstPageThere, firstPage]);

  // Reads from a place to the end of the pages loaded at that moment. Pages that come later are
  // not added to a reading under way.
  const readFrom = (place: string) => {
    const all = pages.flatMap(({ pageNumber, paragraphs }) =>
      paragraphs.map((text, i) => ({ place: `${pageNumber}.${i}`, text })),
    );
    // `findIndex` gives -1 for a place that is not in the list. As the start of a slice that would
    // leave the last paragraph only, so it is raised to 0 and the reading starts at the first.
    const left = all.slice(
      Math.max(
        0,
        all.findIndex((each) => each.place === place),
      ),
    );
    // `index` counts within `left`, not within the whole text: when reading starts at `2.1`, index
    // 0 is `2.1`.
    const paragraphOf = (index: number) => scroller.current?.querySelector(`[data-place="${left[index]?.place}"]`);
    readingAloud().read({
      key,
      label: pdfZib.getKeyAsString(),
      texts: left.map(({ text }) => text),
      about: [pdfZib],
      // Moves the mark to the paragraph now being read. With `nearest`, one that is already fully
      // in view causes no scrolling.
      onText(index) {
        setSpoken(left[index]?.place);
        paragraphOf(index)?.scrollIntoView({ block: "nearest", behavior: "smooth" });
      },
      showIn: paragraphOf,
      onDone: () => setSpoken(undefined),
    });
  };
  // The first section that ends more than one pixel below the top of the scroller. With the top at
  // 100, a section ending at 101 counts as passed and one ending at 140 is in view. Needs the
  // column to be mounted.
  const pageInView = () => {
    const top = scroller.current!.getBoundingClientRect().top;
    const sections = [...scroller.current!.querySelectorAll<HTMLElement>("[data-page]")];
    return Number(sections.find((each) => each.getBoundingClientRect().bottom > top + 1)?.dataset.page ?? 1);
  };

  // `every` is true for an empty list, so a failure before the first page ends here as well. A
  // failure after some words have come leaves those on screen.
  if (state !== "reading" && pages.every(({ paragraphs }) => paragraphs.length === 0)) {
    return (
      <EmptyState
        icon={FileIcon}
        title={translate("This PDF has no text that can be read")}
        action={<Button onClick={() => showPages(firstPage)}>{translate("Show the pages")}</Button>}
      />
    );
  }
  // Only reached while reading, since an ended reading without pages was dealt with above.
  if (pages.length === 0) return <CenteredSpinner />;
  return (
    <div className="relative h-full">
      <ReadingColumn ref={scroller} focusId={focusId} takesFocus={props.takesFocus}>
        <article className="mx-auto max-w-[680px] select-text pb-[40vh] text-[16px] leading-[1.65]">
          {pages.map(({ pageNumber, paragraphs }) => (
            <section
              key={pageNumber}
              data-page={pageNumber}
              className="[contain-intrinsic-size:auto_900px] [content-visibility:auto]"
            >
              <div className="mt-6 mb-2 text-sm zq-clr-content-tertiary">
                {translate("Page {{pageNumber, number}}", { pageNumber })}
              </div>
              {paragraphs.map((text, i) => {
                // Must have the same form as the places in `readFrom`, which are looked up by this
                // attribute.
                const place = `${pageNumber}.${i}`;
                return (
                  <p
                    key={place}
                    data-place={place}
                    aria-current={place === spoken || undefined}
                    className="mb-[1em] rounded-sm aria-[current]:zq-clr-background-tertiary"
                    onDoubleClick={hasAudio ? () => readFrom(place) : undefined}
                  >
                    {text}
                  </p>
                );
              })}
            </section>
          ))}
        </article>
      </ReadingColumn>
      <div
        role="toolbar"
        aria-label={translate("Reading tools")}
        className="absolute bottom-4 left-1/2 flex -translate-x-1/2 items-center gap-1 rounded-md p-1 shadow-50 zq-clr-background-elevated"
      >
        <Button kind="quiet" startEnhancer={FileIcon} onClick={() => showPages(pageInView())}>
          {translate("Show the pages")}
        </Button>
        <Button
          kind="quiet"
          startEnhancer={TextToSpeechIcon}
          aria-pressed={hasAudio}
          onClick={() => {
            void showAudioPlayback.set(!hasAudio, NOT_FOR_UNDO);
            // `hasAudio` still has its value from before the click, so true means that audio is
            // being turned off.
            if (hasAudio) readingAloud().stop(key);
          }}
        >
          {translate("Audio")}
        </Button>
        {hasAudio && (
          <Button kind="quiet" startEnhancer={PlayFilledIcon} onClick={() => readFrom(spoken ?? `${pageInView()}.0`)}>
            {translate("Read aloud")}
          </Button>
        )}
      </div>
    </div>
  );
}

/** They come one after the other, from the first on. */
function usePagesOfText(pdfZib: ZibObject): { pages: readonly PageOfText[]; state: "reading" | "read" | "failed" } {
  const [pages, setPages] = useState<readonly PageOfText[]>([]);
  const [state, setState] = useState<"reading" | "read" | "failed">("reading");
  // Another file once the words of scanned pages have been recognised.
  const url = useReactive(
    () => pdfZib.getPowerupProperty(BuiltInPowerupCode.UploadedFile, PowerupSlotCodes.UploadedFile.URL) ?? "",
    [pdfZib],
    "urlOfTextReader",
  );
  // Starts afresh for each file: the old pages go at once, and the cleanup has closed the client
  // of the previous run.
  useEffect(() => {
    setPages([]);
    setState("reading");
    let client: DrawingCanvasPDFRasterWorkerClient | undefined;
    // Set by the cleanup and checked after each wait, so that a late answer cannot put pages of
    // the old file among those of the new one.
    let isClosed = false;
    const read = async () => {
      await createInitializedDrawingCanvasPDFRasterWorkerClient({
        knowledgeBaseId: pdfZib.owner,
        rawPDFURL: url,
        // Taken from the callback and not from the awaited result, so the cleanup can destroy a
        // client that is still being set up.
        onCreated: (created) => {
          client = created;
        },
      });
      const { numPages } = await client!.getDocumentInfo();
      for (let first = 1; first <= numPages && !isClosed; first += PAGES_AT_ONCE) {
        // The last batch may be short. With 23 pages and `first` at 21, the length is min(10, 3) =
        // 3, which gives 21, 22 and 23.
        const numbers = Array.from({ length: Math.min(PAGES_AT_ONCE, numPages - first + 1) }, (_, i) => first + i);
        // `Promise.all` keeps the order of `numbers`, whichever page answers first.
        const read = await Promise.all(numbers.map((pageNumber) => readPage(client!, pageNumber)));
        if (!isClosed) setPages((before) => [...before, ...read]);
      }
      if (!isClosed) setState("read");
    };
    read().catch((error) => {
      // After the cleanup an error no longer concerns the view, and the state belongs to the next
      // run.
      if (isClosed) return;
      console.warn("The text of a PDF could not be read", error);
      setState("failed");
    });
    return () => {
      isClosed = true;
      client?.destroy();
    };
  }, [pdfZib, url]);
  return { pages, state };
}

/** A page that cannot be read has no text, and the others keep theirs. */
async function readPage(client: DrawingCanvasPDFRasterWorkerClient, pageNumber: number): Promise<PageOfText> {
  // A failed request becomes an empty list, so `page` is undefined and the layout gets no boxes.
  // The batch then goes on instead of being rejected.
  const [page] = await client.getSelectableTextBoxesOnPage([pageNumber]).catch(() => []);
  // Nothing is laid over a drawn page here, so the boxes keep their own coordinates: no shift, and
  // a scale of 1.
  const layout = new PdfTextLayout(page?.textBoxes ?? [], () => ({ x: 0, y: 0, scaleX: 1, scaleY: 1 }));
  return { pageNumber, paragraphs: layout.getParagraphs() };
}
