/*
 * Opens a popup with an image and, beside it, the text that is read from it. An effect starts the
 * reading through `textOfImage` and puts partial and final results into one state, from which the
 * notices and buttons follow. After a failure, a further attempt runs the effect again. The line
 * itself changes only when the replace button closes the popup and hands the text to
 * `putTextForImage`.
 */
import { type CSSProperties, type ReactElement, useEffect, useState } from "react";
import { addressOfFile } from "#client/model/files/stored_files.ts";
import type { ImageElement, RichText } from "#client/records/rich_text.ts";
import { translate } from "#client/runtime/translate.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { CenteredSpinner } from "#client/ui/controls/spinner.tsx";
import { closePopup, setPopupContent } from "#client/ui/popups/popup_hosts.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { RichTextViewer } from "../line/rich_text_viewer.tsx";
import { viewBoxOfImage } from "./image_element.ts";
import { putTextForImage, textOfImage } from "./image_text.ts";

interface ImageTextProps {
  zibId: string;
  image: ImageElement;
  /**
   * Counts the matching images ahead of this one in the line, so 1 means the second. Left out, it
   * works like 0.
   */
  numSameBefore?: number;
}

/** Shows what AI reads in an image beside it. The image gives way to it only by a press: a diagram is more than its words. */
export function openImageText(zibId: string, image: ImageElement, numSameBefore?: number): void {
  setPopupContent(<ImageText zibId={zibId} image={image} numSameBefore={numSameBefore} />, {
    title: translate("AI Convert to Text"),
    size: "lg",
    allowCloseButtonToCancel: false,
  });
}

/**
 * Step and text are set together, so they can't disagree: the text is partial while "reading",
 * whole when "read" and empty when "failed".
 */
type State = { step: "reading" | "read" | "failed"; text: RichText };

function ImageText({ zibId, image, numSameBefore }: ImageTextProps): ReactElement {
  const [{ step, text }, setState] = useState<State>({ step: "reading", text: [] });
  // The number is only a dependency of the effect: going from 1 to 2 starts a new reading of the
  // same image.
  const [attempt, setAttempt] = useState(1);
  const { url } = image;

  // biome-ignore lint/correctness/useExhaustiveDependencies: another attempt reads it anew
  useEffect(() => {
    const run = new AbortController();
    const { signal } = run;
    // Drops what an ended run still delivers, which could otherwise overwrite the state of the run
    // that followed it.
    const show = (state: State) => signal.aborted || setState(state);
    // Clears the result of an earlier run, so that the spinner shows again after a failure or a
    // change of image.
    show({ step: "reading", text: [] });
    textOfImage(zibId, url, { image, signal, onText: (soFar) => show({ step: "reading", text: soFar }) }).then(
      (whole) => show({ step: "read", text: whole }),
      (error) => {
        // Ending a run may make its promise fail as well, which is no error worth logging.
        if (!signal.aborted) console.error("AI conversion failed:", error);
        show({ step: "failed", text: [] });
      },
    );
    // React calls this before the next run and when the popup's content goes away, so at most one
    // run can set the state.
    return () => run.abort();
  }, [zibId, url, attempt]);

  // The popup closes first, so a failure is told in a toast and not in the popup. The text and the
  // image come from the render in which the button was pressed.
  const replace = async () => {
    await closePopup(true);
    try {
      // The `imgId` must match too, even when it is undefined: copies of the same address with
      // another id are neither replaced nor counted.
      await putTextForImage(zibId, url, text, { imgId: image.imgId, numSameBefore });
    } catch (error) {
      console.error("The text of an image could not be written", error);
      toast.error(translate("The image could not be replaced. Please try again."));
    }
  };
  return (
    <>
      <div className="flex flex-wrap items-start gap-5">
        <div className="min-w-0 flex-1 basis-64">
          <img
            src={addressOfFile(url)}
            alt={image.title ?? ""}
            referrerPolicy="no-referrer"
            className="max-h-[50vh] max-w-full rounded-sm border zq-clr-border"
            style={{ objectViewBox: viewBoxOfImage(image) } as CSSProperties}
          />
        </div>
        <div className="min-w-0 flex-1 basis-64 text-base" aria-busy={step === "reading"}>
          <RichTextViewer richText={text} className="select-text whitespace-pre-wrap [overflow-wrap:anywhere]" />
          {step === "reading" && text.length === 0 && <CenteredSpinner />}
          {step === "read" && text.length === 0 && (
            <p className="zq-clr-content-secondary">{translate("No text found in image")}</p>
          )}
          {step === "failed" && <p role="alert">{translate("Failed to convert image to text")}</p>}
        </div>
      </div>
      <div className="mt-5 flex justify-end gap-2">
        <Button kind="quiet" onClick={() => void closePopup(true, true)}>
          {translate("Keep Image")}
        </Button>
        {step === "failed" ? (
          <Button onClick={() => setAttempt(attempt + 1)}>{translate("Try again")}</Button>
        ) : (
          <Button kind="primary" disabled={step !== "read" || text.length === 0} onClick={() => void replace()}>
            {translate("Replace Image")}
          </Button>
        )}
      </div>
    </>
  );
}
