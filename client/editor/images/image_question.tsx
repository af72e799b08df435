/*
 * Asks the user for images in a popup and answers through a promise, with files, with one image
 * element, or with nothing. askForImages renders ImageQuestion into a React root of its own.
 * Choosing, dropping, pasting, typing an address and picking from the archive all end in onAnswer,
 * which takes the popup down and settles the promise. Files are handed back as they are; keeping
 * them is left to the caller.
 */
import { type ClipboardEvent, type ReactElement, useLayoutEffect, useRef, useState } from "react";
import { createRoot, type Root } from "react-dom/client";
import type { ImageElement } from "#client/records/rich_text.ts";
import { translate } from "#client/runtime/translate.ts";
import { FileDrop } from "#client/ui/controls/file_drop.tsx";
import { TextField } from "#client/ui/controls/text_field.tsx";
import { ImageTwoIcon } from "#client/ui/icons/icons.ts";
import { Popup } from "#client/ui/popups/popup.tsx";
import type { FoundImage } from "./image_archive.ts";
import { imageElement, isImageAddress } from "./image_element.ts";
import { ImageSearch } from "./image_search.tsx";
import { UploadPopupTab, UploadTabs, useUploadTab } from "./upload_tabs.tsx";

/**
 * Files still have to be saved by whoever asked. An image is already an element that points to an
 * address.
 */
export type ChosenImages = { files: readonly File[] } | { image: ImageElement };

interface ImageQuestionOptions {
  /** An image of the archive that is offered once more. */
  initialWikiImage?: FoundImage;
  /** Nothing of the archive may go where nobody can be named for it. */
  hasNoCredits?: boolean;
}

const WIDTH = 500;
/**
 * Made at the first question and used again for later ones.
 */
let root: Root | undefined;

/** Asks for images: as files, by an address, or from the image archive. Nothing when the user gives up. */
export function askForImages(anchor: DOMRect, options: ImageQuestionOptions = {}): Promise<ChosenImages | undefined> {
  root ??= createRoot(document.createElement("div"));
  return new Promise((resolve) => {
    // The popup is gone before the caller goes on. A further call changes nothing for the caller,
    // since a promise settles once.
    const answer = (chosen?: ChosenImages) => {
      root!.render(null);
      resolve(chosen);
    };
    root!.render(<ImageQuestion anchor={anchor} options={options} onAnswer={answer} />);
  });
}

/**
 * The text shrinks with the field: at 300 pixels it is the full sentence, at 220 the short form,
 * at 150 two words, and at 100 nothing.
 */
function imageInsertPlaceholderText(width: number): string {
  if (width > 250) return translate("Insert an Image URL, or drag-and-drop any image from your desktop");
  if (width > 200) return translate("Insert Image URL / drag-and-drop image");
  return width > 100 ? translate("Insert Image") : "";
}

const { Upload, Link, WikimediaCommons } = UploadPopupTab;

interface ImageQuestionProps {
  anchor: DOMRect;
  options: ImageQuestionOptions;
  onAnswer(chosen?: ChosenImages): void;
}

function ImageQuestion({ anchor, options, onAnswer }: ImageQuestionProps): ReactElement {
  const { initialWikiImage, hasNoCredits } = options;
  const offered = hasNoCredits ? [Upload, Link] : [Upload, Link, WikimediaCommons];
  // Starts on the archive tab if an image of it is offered again. Otherwise no tab is asked for.
  const [tab, showTab] = useUploadTab(offered, initialWikiImage && WikimediaCommons);
  // Leaves 32 pixels of the window free: a window 400 wide gives 368, a wide one the full 500.
  const width = Math.min(WIDTH, innerWidth - 32);

  // Tells whether there were files. An empty drop or a paste of mere text leaves the popup open.
  const takeFiles = (files: Iterable<File>) => {
    const taken = [...files];
    if (taken.length > 0) onAnswer({ files: taken });
    return taken.length > 0;
  };
  // The result lets the address field show its problem when the text is refused.
  const takeAddress = (text: string) => {
    const isAddress = isImageAddress(text);
    if (isAddress) onAnswer({ image: imageElement(text, "") });
    return isAddress;
  };
  const takePasted = (event: ClipboardEvent) => {
    // Text pasted into a field belongs to that field, so only files are taken there. Elsewhere an
    // address answers at once, and other text leads to the link tab.
    const isInField = event.target instanceof HTMLInputElement;
    const text = event.clipboardData.getData("text/plain").trim();
    if (takeFiles(event.clipboardData.files) || (!isInField && takeAddress(text))) {
      event.preventDefault();
      // A table has the focus again before the event gets there, and would take it as well.
      event.stopPropagation();
    } else if (!isInField) showTab(Link);
  };
  // The anchor is a rectangle measured beforehand, so the popup does not follow an element that
  // moves.
  return (
    <Popup anchor={{ getBoundingClientRect: () => anchor }} onClose={() => onAnswer()} aria-label={translate("Image")}>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: what stands in it does the same by keys */}
      <div
        className="flex flex-col gap-3 p-3"
        style={{ width }}
        onDragOver={(event) => event.preventDefault()}
        onDrop={(event) => {
          // Otherwise the browser would open the dropped file itself.
          event.preventDefault();
          takeFiles(event.dataTransfer.files);
        }}
        onPaste={takePasted}
      >
        <UploadTabs offered={offered} shown={tab} onShow={showTab} />
        {tab === Upload && <ImageFiles onFiles={takeFiles} />}
        {tab === Link && <ImageLink width={width} onAddress={takeAddress} />}
        {tab === WikimediaCommons && (
          <ImageSearch
            lastFound={initialWikiImage}
            onImage={(image) => onAnswer({ image })}
            onSkip={() => showTab(Upload)}
          />
        )}
      </div>
    </Popup>
  );
}

function ImageFiles({ onFiles }: { onFiles(files: readonly File[]): void }): ReactElement {
  // The effect below needs FileDrop to render a button, and focuses the first one it finds.
  const place = useRef<HTMLDivElement>(null);
  // So Enter opens the files, and what is pasted arrives here.
  useLayoutEffect(() => place.current!.querySelector("button")!.focus({ preventScroll: true }), []);
  return (
    <div ref={place} className="flex flex-col">
      <FileDrop accept="image/*" multiple onFiles={onFiles}>
        {translate("Choose images, drop them here, or paste them")}
      </FileDrop>
    </div>
  );
}

function ImageLink({ width, onAddress }: { width: number; onAddress(text: string): boolean }): ReactElement {
  const [text, setText] = useState("");
  // Set when Enter is pressed on something that is no address, and cleared with the next change to
  // the text.
  const [problem, setProblem] = useState<string>();
  return (
    <TextField
      autoFocus
      icon={ImageTwoIcon}
      aria-label={translate("Address")}
      placeholder={imageInsertPlaceholderText(width)}
      value={text}
      error={problem}
      onChange={(typed) => {
        setText(typed);
        setProblem(undefined);
      }}
      onKeyDown={(event) => {
        // While an input method is composing, Enter confirms the characters and must not send the
        // address.
        if (event.key !== "Enter" || event.nativeEvent.isComposing) return;
        event.preventDefault();
        // Spaces around the address are dropped first. If it is accepted, the question is already
        // answered and the popup closes.
        if (!onAddress(text.trim())) setProblem(translate("This is not a web address."));
      }}
    />
  );
}
