import { flushSync } from "react-dom";
import { mountView } from "#client/editor/line/view/react_drawing.tsx";
import type { SearchOptions } from "#client/search/search.ts";
import { Popup } from "#client/ui/popups/popup.tsx";
import { NoteSearch, type NoteSearchProps } from "./note_search.tsx";

interface NoteQuestion extends SearchOptions, Pick<NoteSearchProps, "wantsTag"> {
  /** Makes a note of that name, where none has it. Without this it has to be there. */
  create?(name: string): Promise<{ _id: string }>;
}

/** Asks for a note by its name, beside a place of the window. Answers its id, or nothing when the user gives up. */
export function askForNote(
  label: string,
  anchor: DOMRect,
  { create, wantsTag, ...options }: NoteQuestion = {},
): Promise<string | undefined> {
  const { show, remove } = mountView();
  return new Promise((resolve) => {
    const answer = (zibId?: string | Promise<string>) => {
      remove();
      resolve(zibId);
    };
    const question = (
      <Popup anchor={{ getBoundingClientRect: () => anchor }} onClose={() => answer()} aria-label={label}>
        <div className="w-80 p-1.5">
          <NoteSearch
            label={label}
            options={options}
            wantsTag={wantsTag}
            autoFocus
            onChoose={({ zibId }) => answer(zibId)}
            onCreate={create && ((name) => answer(create(name).then(({ _id }) => _id)))}
          />
        </div>
      </Popup>
    );
    // The field must be there for the next key.
    flushSync(() => show(question));
  });
}
