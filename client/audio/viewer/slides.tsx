/*
 * Connects a recording with the PDF shown in it. `slidesOf` finds the PDF among the sources of the
 * notes made from the recording. The button opens it or, while there is none, the popup for
 * linking one. `useShownSlides` opens the file, has `findShownPages` match its page texts with the
 * blocks of the transcript, and returns a function that gives the picture for a block's index, or
 * null.
 */
import { type ReactElement, useEffect, useState } from "react";
import { titleOrUntitled } from "#client/model/zib/title_or_untitled.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { translate } from "#client/runtime/translate.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { useAsync } from "#client/ui/hooks/use_async.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { FileIcon } from "#client/ui/icons/icons.ts";
import { type SlidePages, slidePages, sourceReaders } from "../needs.ts";
import type { AudioPlayerController } from "../player/audio_player.ts";
import { findShownPages } from "./shown_pages.ts";
import type { TranscriptBlock } from "./transcript_text.ts";

const { UploadedFile } = BuiltInPowerupCode;
const { LinkedAudioRecordingId } = PowerupSlotCodes.UploadedFile;

/** The PDF that was shown in the lecture, once somebody has linked it. Reactive. */
const slidesOf = (recording: ZibObject): ZibObject | undefined =>
  recording
    .documentsThisIsASourceOfAsyncReactive()
    .flatMap((notes) => notes.getSources())
    .find((source) => source.getPowerupProperty(UploadedFile, LinkedAudioRecordingId) === recording._id);

/** Nothing happens when it is on screen already. */
export const openBeside = (zib: ZibObject): Promise<void> =>
  sourceReaders().openPDFOrWebOrAudioReader(zib, undefined, { forceOtherPane: true });

interface SlidesProps {
  recording: ZibObject;
  player: AudioPlayerController;
}

/** Opens the slides, or the way to say which ones were shown. That needs the words of the recording. */
export function SlidesOfRecording({ recording, player }: SlidesProps): ReactElement | null {
  // Files with a blank outline are left out, so an empty list means that there are no words yet by
  // which to link slides.
  const { outline, slides } = useReactive(
    () => ({
      outline: player.readWords().files.flatMap(({ outlineWithTimestampsStep3: each }) => (each.trim() ? [each] : [])),
      slides: slidesOf(recording),
    }),
    [recording, player],
    "SlidesOfRecording",
  );
  const open = async () => {
    if (slides) return openBeside(slides);
    // The popup's code is loaded only when somebody asks for it.
    return (await import("../transcripts/link_pdf.tsx")).openLinkPdfPopup({ recording, outline: outline.join("\n") });
  };
  if (!slides && outline.length === 0) return null;
  return (
    <Button kind="quiet" startEnhancer={FileIcon} onClick={() => void open()}>
      {slides ? titleOrUntitled(slides) : translate("Link PDF")}
    </Button>
  );
}

/**
 * Used for the request and for the image on the page, so both stay in step.
 */
const WIDTH = 132;

/** In a view component: a picture of each page of the slides, for the place in the text where it came. */
export function useShownSlides(
  recording: ZibObject,
  blocks: readonly TranscriptBlock[],
): (index: number) => ReactElement | null {
  const slides = useReactive(() => slidesOf(recording), [recording], "useShownSlides");
  const [pages, setPages] = useState<SlidePages>();
  useEffect(() => {
    if (!slides) return;
    // The file may finish opening after the slides have changed or the view has gone. Its pages
    // are then not put into the state, but the cleanup still closes it, as it waits for the same
    // promise.
    let isGone = false;
    // Without the file the text stands alone.
    const opening = slidePages().open?.(slides);
    opening?.then((opened) => !isGone && setPages(opened)).catch(() => {});
    return () => {
      isGone = true;
      // Takes the old pictures away at once, before other slides have opened.
      setPages(undefined);
      opening?.then((opened) => opened.close()).catch(() => {});
    };
  }, [slides]);
  const [shown, setShown] = useState<readonly (number | undefined)[]>([]);
  // `blocks` must stay the same array between renders. A new one each time would run this again,
  // set a new list and so render without end.
  useEffect(() => {
    setShown(pages ? findShownPages(blocks.map(wordsOf), pages.texts) : []);
  }, [pages, blocks]);
  return (index) => {
    const page = shown[index];
    // Only the first block of a run gets a picture. With shown pages [undefined, 0, 1, 1, 3] these
    // are blocks 1, 2 and 4, with page numbers 1, 2 and 4, as pages count from 0 here and from 1
    // in the file. Before block 0 there is undefined, so a page there is drawn too.
    if (!slides || !pages || page === undefined || page === shown[index - 1]) return null;
    return <Slide slides={slides} pages={pages} pageNumber={page + 1} />;
  };
}

/**
 * A silent block gives an empty text instead of being left out, so that the indexes of `shown` and
 * `blocks` agree.
 */
const wordsOf = (block: TranscriptBlock): string => (block.kind === "silent" ? "" : block.text);

interface SlideProps {
  slides: ZibObject;
  pages: SlidePages;
  pageNumber: number;
}

function Slide({ pageNumber, pages, slides }: SlideProps): ReactElement | null {
  // A picture that fails becomes undefined, and the text then goes on without it.
  const picture = useAsync(
    () => pages.getPicture(pageNumber, WIDTH, 2 * WIDTH).catch(() => undefined),
    [pages, pageNumber],
  );
  if (!picture) return null;
  const label = translate("Page {{pageNumber, number}}", { pageNumber });
  return (
    <button
      type="button"
      data-drawn=""
      title={label}
      className="mb-3 ml-14 block overflow-hidden rounded-sm border select-none hover:zq-clr-border-accent"
      onClick={() => slidePages().show?.(slides, pageNumber)}
    >
      <img src={picture} alt={label} width={WIDTH} />
    </button>
  );
}
