import { type ReactElement, useRef, useState } from "react";
import { createRoot, type Root } from "react-dom/client";
import { translate } from "#client/runtime/translate.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { TextField } from "#client/ui/controls/text_field.tsx";
import { ImageTwoIcon, UploadIcon } from "#client/ui/icons/icons.ts";
import { Popup } from "#client/ui/popups/popup.tsx";
import { isImageAddress } from "./image_element.ts";

export type ChosenImages = { files: readonly File[] } | { url: string };

const WIDTH = 500;
let root: Root | undefined;

/** Asks for images: by their address, as files, dropped or pasted. Nothing when the user gives up. */
export function askForImages(anchor: DOMRect): Promise<ChosenImages | undefined> {
  root ??= createRoot(document.createElement("div"));
  return new Promise((resolve) => {
    const answer = (chosen?: ChosenImages) => {
      root!.render(null);
      resolve(chosen);
    };
    root!.render(<ImageQuestion anchor={anchor} onAnswer={answer} />);
  });
}

export function imageInsertPlaceholderText(width: number): string {
  if (width > 250) return translate("Insert an Image URL, or drag-and-drop any image from your desktop");
  if (width > 200) return translate("Insert Image URL / drag-and-drop image");
  return width > 100 ? translate("Insert Image") : "";
}

function ImageQuestion(props: { anchor: DOMRect; onAnswer(chosen?: ChosenImages): void }): ReactElement {
  const { anchor, onAnswer } = props;
  const [text, setText] = useState("");
  const [problem, setProblem] = useState<string>();
  const picker = useRef<HTMLInputElement>(null);
  const width = Math.min(WIDTH, innerWidth - 32);

  const takeFiles = (files: FileList | null, event: { preventDefault(): void }) => {
    if (!files?.length) return;
    event.preventDefault();
    onAnswer({ files: [...files] });
  };
  const confirm = () => {
    const url = text.trim();
    if (!url) picker.current!.click();
    else if (isImageAddress(url)) onAnswer({ url });
    else setProblem(translate("This is not a web address."));
  };
  return (
    <Popup anchor={{ getBoundingClientRect: () => anchor }} onClose={() => onAnswer()} aria-label={translate("Image")}>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: the field and the button in it do the same by keys */}
      <div
        className="flex flex-col items-start gap-2 p-2"
        style={{ width }}
        onDragOver={(event) => event.preventDefault()}
        onDrop={(event) => takeFiles(event.dataTransfer.files, event)}
        onPaste={(event) => takeFiles(event.clipboardData.files, event)}
      >
        <div className="w-full">
          <TextField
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
              if (event.key !== "Enter" || event.nativeEvent.isComposing) return;
              event.preventDefault();
              confirm();
            }}
          />
        </div>
        <Button size="small" startEnhancer={UploadIcon} onClick={() => picker.current!.click()}>
          {translate("Choose files")}
        </Button>
        <input
          ref={picker}
          hidden
          multiple
          type="file"
          accept="image/*"
          onChange={(event) => takeFiles(event.target.files, event)}
        />
      </div>
    </Popup>
  );
}
