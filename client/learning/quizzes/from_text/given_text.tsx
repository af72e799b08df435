/*
 * Shows a controlled form for a text and derives a short name from such a text. The caller owns
 * the text: typing and pasting both go out through onChange and come back as a prop, and onDone
 * carries no text of its own.
 */
import type { ReactElement } from "react";
import { translate } from "#client/runtime/translate.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { TextArea } from "#client/ui/controls/text_field.tsx";
import { closePopup } from "#client/ui/popups/popup_hosts.ts";
import { toast } from "#client/ui/popups/toast.ts";

interface GivenTextProps {
  title: string;
  /** What is done with the text. */
  action: string;
  text: string;
  onChange(text: string): void;
  onDone(): void;
}

/** The first step of a dialog that makes something of a text: takes it. */
export function GivenText({ action, onChange, onDone, text, title }: GivenTextProps): ReactElement {
  // A paste replaces the whole text and is handed on untrimmed. A blank clipboard leaves what was
  // typed, as does a refused read, which rejects and lands in the catch.
  const paste = async () => {
    try {
      const pasted = await navigator.clipboard.readText();
      if (pasted.trim()) onChange(pasted);
      else toast.error(translate("Couldn't find any text on your clipboard"));
    } catch {
      toast.error(translate("Couldn't paste from your clipboard."));
    }
  };
  return (
    <div className="flex flex-col gap-4">
      <h2 className="font-semibold text-base">{title}</h2>
      <TextArea
        aria-label={translate("Text")}
        placeholder={translate("Paste your text here to create your cards")}
        autoFocus
        rows={10}
        value={text}
        onChange={onChange}
      />
      <div className="flex flex-wrap justify-end gap-2">
        <Button className="me-auto" onClick={() => void paste()}>
          {translate("Paste from Clipboard")}
        </Button>
        <Button onClick={() => closePopup()}>{translate("Cancel")}</Button>
        <Button kind="primary" disabled={!text.trim()} onClick={onDone}>
          {action}
        </Button>
      </div>
    </div>
  );
}

const LONGEST_NAME = 60;

/** Its first line, without the signs of a heading. */
export function nameOfText(text: string): string {
  // Trimming comes first, else a blank line at the top would give an empty name. "\n## Cells\nThey
  // live." gives "Cells"; a blank text gives "".
  const [first = ""] = text.trim().split("\n");
  const title = first.replace(/^#+\s*/, "").trim();
  // A name of 61 signs is cut to 60 and then gets the ellipsis.
  return title.length > LONGEST_NAME ? `${title.slice(0, LONGEST_NAME).trimEnd()}…` : title;
}
