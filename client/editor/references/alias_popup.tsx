/*
 * Shows a popup with one field for each alias of a note and an empty one at the end, and writes
 * the differences when it closes. The aliases are read once at opening, and the fields are paired
 * with them by position from then on. Closing, Enter and leaving the page all lead to the same
 * finish, which takes the popup away first and then hands the old aliases and the typed names to
 * writeAliases.
 */
import { type ReactElement, useState } from "react";
import { flushSync } from "react-dom";
import { createRoot, type Root } from "react-dom/client";
import { richTextToString } from "#client/model/rich_text/plain_text.ts";
import { titleOrUntitled } from "#client/model/zib/title_or_untitled.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { ZibAlias } from "#client/records/zib_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { TextField } from "#client/ui/controls/text_field.tsx";
import { Popup } from "#client/ui/popups/popup.tsx";
import { useLeavingPage } from "../line/text_question.tsx";

/**
 * Made at the first opening and kept. Later openings render into it again, and rendering null
 * closes the popup.
 */
let root: Root | undefined;

/** The further names of a note, with a place for a new one. What is emptied goes. */
export function editAliases(zib: ZibObject, anchor: Element): void {
  root ??= createRoot(document.createElement("div"));
  // The field must be there for the next key.
  flushSync(() => root!.render(<AliasPopup zib={zib} anchor={anchor} onClose={() => root!.render(null)} />));
}

function AliasPopup(props: { zib: ZibObject; anchor: Element; onClose(): void }): ReactElement {
  const { zib, anchor, onClose } = props;
  // Held fixed while the popup is open: names[i] belongs to before[i], and the one name beyond
  // them is the new alias. A fresh read during typing could shift these pairs.
  const [before] = useState(() => zib.getAliases());
  const [names, setNames] = useState(() => [...before.map(nameOf), ""]);

  const finish = () => {
    onClose();
    return writeAliases(zib, before, names);
  };
  // Tells whether something is still unwritten. The last field has no alias to compare with, so it
  // counts as soon as it holds more than blanks.
  useLeavingPage(
    () => names.some((name, index) => name.trim() !== (before[index] ? nameOf(before[index]) : "")),
    finish,
  );
  return (
    <Popup
      anchor={anchor}
      onClose={() => void finish()}
      aria-label={translate("Aliases")}
      className="w-[360px] p-2"
      onKeyDown={(event) => {
        // While an input method is composing, Enter accepts the suggested characters and must not
        // close the popup.
        if (event.key !== "Enter" || event.nativeEvent.isComposing) return;
        event.preventDefault();
        void finish();
      }}
    >
      <p className="px-1 pb-2 text-sm zq-clr-content-tertiary">
        {translate("Other names of “{{name}}”", { name: titleOrUntitled(zib) })}
      </p>
      <div className="flex flex-col gap-1.5">
        {names.map((name, index) => (
          <TextField
            // biome-ignore lint/suspicious/noArrayIndexKey: no name changes its place
            key={index}
            aria-label={translate("Alias")}
            placeholder={translate("Another name")}
            value={name}
            onChange={(next) => setNames(names.with(index, next))}
            data-autofocus={index === before.length || undefined}
          />
        ))}
      </div>
    </Popup>
  );
}

/**
 * Compares by position, after trimming. With before "Bo", "Cy" and names "", "Cyd", "Di", it
 * deletes "Bo", renames "Cy" to "Cyd" and adds "Di".
 */
async function writeAliases(zib: ZibObject, before: readonly ZibAlias[], names: readonly string[]): Promise<void> {
  const typed = names.map((name) => name.trim());
  const added = typed[before.length];
  // Closing without a change ends here, before any write is begun.
  if (!added && before.every((alias, index) => nameOf(alias) === typed[index])) return;
  await writeGuarantee("editAliases", async () => {
    for (const [index, alias] of before.entries()) {
      // Changes go by aliasId and not by text, so two aliases that read the same are still told
      // apart. Each write is awaited before the next begins.
      if (!typed[index]) await zib.deleteAlias(alias.aliasId);
      else if (typed[index] !== nameOf(alias)) await zib.setAlias(alias.aliasId, typed[index]);
    }
    if (added) await zib.getOrCreateAliasWithText([added]);
  });
}

/**
 * An alias is stored either as a plain string or as rich text; comparing and editing need the
 * plain form.
 */
export function nameOf({ alias }: ZibAlias): string {
  return typeof alias === "string" ? alias : richTextToString(alias);
}
