import { createRoot } from "react-dom/client";
import { NoteSearch } from "#client/editor/query_builder/note_search.tsx";
import { Popup } from "#client/ui/popups/popup.tsx";

/** Asks for a note by its name, beside a point of the window. Nothing when the user gives up. */
export function askForNote(label: string, { x, y }: { x: number; y: number }): Promise<string | undefined> {
  const root = createRoot(document.createElement("div"));
  return new Promise((resolve) => {
    const answer = (zibId?: string) => {
      // React may be drawing this very moment.
      queueMicrotask(() => root.unmount());
      resolve(zibId);
    };
    root.render(
      <Popup anchor={{ getBoundingClientRect: () => new DOMRect(x, y) }} onClose={() => answer()} aria-label={label}>
        <div className="w-80 p-1.5">
          <NoteSearch
            label={label}
            autoFocus
            onChoose={(hit) => answer(hit.type === "zib" ? hit.zibId : undefined)}
            data-test="Canvas Note Search"
          />
        </div>
      </Popup>,
    );
  });
}
