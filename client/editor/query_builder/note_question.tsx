import { flushSync } from "react-dom";
import { mountView } from "#client/editor/line/view/react_drawing.tsx";
import type { SearchOptions } from "#client/search/search.ts";
import { Popup } from "#client/ui/popups/popup.tsx";
import { NoteSearch, type NoteSearchProps } from "./note_search.tsx";

interface NoteQuestion extends SearchOptions, Pick<NoteSearchProps, "onTab" | "typed" | "wantsTag"> {
  /** Makes a note of that name, where none has it. Without this it has to be there. */
  create?(name: string): Promise<{ _id: string }>;
  /** What is done with the note before the next key: that may be pressed already. */
  use?(zibId: string): Promise<void>;
}

/** Asks for a note by its name, beside a place of the window. Answers its id, or nothing when the user gives up. */
export function askForNote(
  label: string,
  anchor: DOMRect,
  { create, onTab, typed, use, wantsTag, ...options }: NoteQuestion = {},
): Promise<string | undefined> {
  const { show, remove } = mountView();
  return new Promise((resolve) => {
    const answer = async (chosen?: string | Promise<string>) => {
      remove();
      const used = Promise.resolve(chosen).then(async (zibId) => {
        if (zibId) await use?.(zibId);
        return zibId;
      });
      resolve(used);
      // Who has asked hears of a failure.
      await used.catch(() => {});
    };
    const giveUp = () => {
      // The next key may wait already, and is for what had the focus before.
      flushSync(() => show(null));
      void answer();
    };
    const question = (
      <Popup anchor={{ getBoundingClientRect: () => anchor }} onClose={giveUp} aria-label={label}>
        <div className="w-80 p-1.5">
          <NoteSearch
            label={label}
            options={options}
            wantsTag={wantsTag}
            typed={typed}
            autoFocus
            onChoose={({ zibId }) => answer(zibId)}
            onTab={
              onTab &&
              ((direction) => {
                void answer();
                onTab(direction);
              })
            }
            onCreate={create && ((name) => answer(create(name).then(({ _id }) => _id)))}
          />
        </div>
      </Popup>
    );
    // The field must be there for the next key.
    flushSync(() => show(question));
  });
}
