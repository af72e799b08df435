/*
 * Draws a small calculator whose only state is the typed text: the result is worked out from it
 * again on each render. Submitting the form puts the result in place of the text, so that one can
 * go on calculating with it.
 */
import { type ReactElement, useRef, useState } from "react";
import { translate } from "#client/runtime/translate.ts";
import { Button, IconButton } from "#client/ui/controls/button.tsx";
import { TextField } from "#client/ui/controls/text_field.tsx";
import { CloseIcon } from "#client/ui/icons/icons.ts";
import { calculate } from "./calculate.ts";

/**
 * A key types its entry as it stands, so "√(" and "log(" open their bracket at once. Its label
 * leaves out a bracket at the end, except for "(" itself. Five entries to a row fit the grid's
 * five columns.
 */
const keys = [
  ["7", "8", "9", "÷", "√("],
  ["4", "5", "6", "×", "^"],
  ["1", "2", "3", "−", "log("],
  ["0", ".", "(", ")", "+"],
].flat();

/** Beside the question that it is needed for. The result follows what is typed. */
export function Calculator({ onClose }: { onClose(): void }): ReactElement {
  const [text, setText] = useState("");
  const place = useRef<HTMLFormElement>(null);
  const result = calculate(text);
  // The sign goes to the end of the text, wherever the cursor stands. The field then gets the
  // focus back, so that typing can go on.
  const type = (sign: string) => {
    setText(text + sign);
    place.current?.querySelector("input")?.focus();
  };
  return (
    <form
      ref={place}
      data-test="Interactive Learn Calculator"
      className="flex flex-col gap-2 rounded-md p-3 zq-clr-background-tertiary"
      onSubmit={(event) => {
        // Without this the browser would submit the form itself and load a page.
        event.preventDefault();
        if (result !== undefined) setText(String(result));
      }}
    >
      <div className="flex items-center gap-2">
        <TextField autoFocus className="flex-1" aria-label={translate("Calculation")} value={text} onChange={setText} />
        <IconButton size="small" icon={CloseIcon} label={translate("Close")} onClick={onClose} />
      </div>
      <output className="h-7 text-end font-semibold text-lg tabular-nums">{result}</output>
      <div className="grid grid-cols-5 gap-1">
        {keys.map((sign) => (
          <Button key={sign} size="small" onClick={() => type(sign)}>
            {sign.replace(/\($/, "") || "("}
          </Button>
        ))}
        <Button size="small" className="col-span-2" onClick={() => setText("")}>
          {translate("Clear")}
        </Button>
        <Button size="small" className="col-span-3" kind="primary" type="submit" disabled={result === undefined}>
          =
        </Button>
      </div>
    </form>
  );
}
