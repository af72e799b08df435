/*
 * Shows where in its source a slide's content is taught: as pictures of pages, or as one button
 * for a source without pages. The tile and its enlarged view both get their picture from one hook,
 * which waits until a watched element comes near the window and then asks the lesson in play. The
 * hook's value is undefined while the picture is pending, "none" when there is nothing to draw,
 * and otherwise an image address. A tile hands its error up to the row, which keeps one message
 * for all its tiles.
 */
import { type ReactElement, type ReactNode, useEffect, useRef, useState } from "react";
import { sourceReading } from "#client/learning/needs.ts";
import { translate } from "#client/runtime/translate.ts";
import { messageOf } from "#client/runtime/values/message_of.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { useAsync } from "#client/ui/hooks/use_async.ts";
import { useLatestRef } from "#client/ui/hooks/use_latest_ref.ts";
import { PlayFilledIcon, TextDocumentIcon } from "#client/ui/icons/icons.ts";
import { Dialog } from "#client/ui/popups/dialog.tsx";
import { getSourceLocationLabel, jumpToSourceLocation, locateSection } from "../page/source_location.ts";
import { useLessonInPlay } from "../player/lesson_in_play.tsx";
import type { LessonSource } from "../run/lesson_source.ts";

/** From which pages of the source the slide teaches. */
export function SourcePages({ pages }: { pages: readonly number[] }): ReactElement | null {
  const { isPartOfTour } = useLessonInPlay();
  // One message serves the whole row, so a later failure replaces an earlier one.
  const [failure, setFailure] = useState<string>();
  // The hooks above have to run before this return, or their order would change when the list goes
  // from empty to filled.
  if (pages.length === 0) return null;
  return (
    <div className="flex flex-wrap gap-3" data-test="Interactive Learn Source Pages">
      {pages.map((page) => (
        <PageTile key={page} page={page} onFailure={(error) => setFailure(messageOf(error))} />
      ))}
      {failure !== undefined && !isPartOfTour && (
        <div role="alert" className="rounded-md border px-3 py-2 text-ui zq-clr-background-elevated">
          <p className="font-semibold">{translate("Could not open the source PDF")}</p>
          <p className="zq-clr-content-secondary">{failure}</p>
        </div>
      )}
    </div>
  );
}

interface PageTileProps {
  page: number;
  isLarge?: boolean;
  ringColor?: string;
  /** In place of its number. */
  label?: string;
  /** Over its picture, also when that is large. */
  overlay?: ReactNode;
  /**
   * Called on each press in addition to opening the large view, not in place of it.
   */
  onOpen?(): void;
  onFailure?(error: unknown): void;
}

/** A page as a small picture. A press shows it large. */
export function PageTile(props: PageTileProps): ReactElement | null {
  const { page, isLarge, ringColor, label, overlay, onOpen, onFailure } = props;
  const [tile, picture] = usePagePicture(page, "thumbnail", onFailure);
  // The large view is mounted only while this is true, so the picture in page size is not asked
  // for before a press.
  const [isOpen, setOpen] = useState(false);
  // A source without pages.
  if (picture === "none") return null;
  return (
    <>
      <button
        ref={tile}
        type="button"
        aria-label={translate("Open PDF page {{page, number}}", { page })}
        onClick={() => {
          setOpen(true);
          onOpen?.();
        }}
        style={ringColor ? { outline: `3px solid ${ringColor}` } : undefined}
        className={`relative overflow-hidden rounded-md border zq-clr-background-tertiary hover:zq-clr-border-accent ${isLarge ? "h-64" : "h-28"}`}
      >
        {picture ? (
          <>
            <img src={picture} alt="" className="h-full w-auto" />
            {overlay}
          </>
        ) : (
          <span className="block aspect-3/4 h-full animate-shimmer" />
        )}
        <span className="absolute right-1 bottom-1 rounded-xs px-1 text-xs zq-clr-background-elevated">
          {label ?? translate("p. {{page, number}}", { page })}
        </span>
      </button>
      {isOpen && <PageZoom page={page} overlay={overlay} onClose={() => setOpen(false)} />}
    </>
  );
}

function PageZoom({
  page,
  overlay,
  onClose,
}: Pick<PageTileProps, "page" | "overlay"> & { onClose(): void }): ReactElement {
  const { isPartOfTour, source } = useLessonInPlay();
  const [place, picture] = usePagePicture(page, "page");
  return (
    <Dialog
      size="lg"
      title={translate("PDF page {{page, number}}", { page })}
      onClose={onClose}
      footer={
        !isPartOfTour && (
          <Button
            onClick={() => {
              // This takes the dialog away through the tile's state. The source and the page are
              // already held by this closure, so the call after it still has them.
              onClose();
              void sourceReading().openAtPage(source.zib, page);
            }}
          >
            {translate("Open the source here")}
          </Button>
        )
      }
    >
      <div ref={place} className="min-h-60">
        {picture && (
          <div className="relative mx-auto w-[760px] max-w-full">
            <img src={picture} alt="" className="w-full" />
            {overlay}
          </div>
        )}
      </div>
    </Dialog>
  );
}

/** Drawn once its place comes near the window. "none" where there is no such page. */
function usePagePicture(page: number, size: "thumbnail" | "page", onFailure?: PageTileProps["onFailure"]) {
  const { pages } = useLessonInPlay();
  // The effect reads the callback through this ref. The row passes a new arrow function on each
  // render, and as a dependency that would tear down the observer and ask for the picture again.
  const fail = useLatestRef(onFailure);
  const place = useRef<any>(null);
  const [picture, setPicture] = useState<string>();
  useEffect(() => {
    // The cleanup sets this to false, so an answer that arrives after the page or size has
    // changed, or after the element is gone, neither sets the picture nor reports a failure.
    let isLatest = true;
    const observer = new IntersectionObserver(
      (entries) => {
        // The observer also calls back once at the start for an element that is still out of
        // reach. That must not start a request.
        if (!entries.some(({ isIntersecting }) => isIntersecting)) return;
        // One sighting is enough: if it went on observing, scrolling away and back would ask for
        // the picture again.
        observer.disconnect();
        // An answer without an address becomes "none" quietly. A rejection becomes "none" too, but
        // also goes to the failure callback.
        pages.pictureOf(page, size).then(
          (address) => isLatest && setPicture(address ?? "none"),
          (error) => {
            if (!isLatest) return;
            setPicture("none");
            fail.current?.(error);
          },
        );
      },
      { rootMargin: "200px" },
    );
    observer.observe(place.current);
    return () => {
      isLatest = false;
      observer.disconnect();
    };
  }, [pages, page, size, fail]);
  // As a fixed pair, the ref and the picture keep their own types when a caller takes them apart.
  return [place, picture] as const;
}

/** For a source without pages: where the section stands in it. A press leads there. */
export function SourcePlace({ source }: { source: LessonSource }): ReactElement | null {
  // A lookup that fails counts as having no place: the catch turns the error into undefined, and
  // no button is drawn.
  const location = useAsync(() => locateSection(source).catch(() => undefined), [source]);
  if (!location) return null;
  return (
    <Button
      size="small"
      className="self-start"
      startEnhancer={location.kind === "time" ? PlayFilledIcon : TextDocumentIcon}
      title={source.zib.getKeyAsString()}
      onClick={() => void jumpToSourceLocation(source, location)}
    >
      <span className="max-w-80 truncate">{getSourceLocationLabel(location)}</span>
    </Button>
  );
}
