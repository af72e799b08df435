/*
 * Asks for a note in a popup at a given rectangle and hands the result back as a promise. Choosing
 * and closing both end in `answer`, which settles the promise and takes the popup down.
 */
import { createRoot } from "react-dom/client";
import { NoteSearch } from "#client/editor/query_builder/note_search.tsx";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { Popup } from "#client/ui/popups/popup.tsx";

/** Nothing when the user gives up. */
export function chooseNote(anchor: DOMRect, label: string): Promise<ZibObject | undefined> {
  const root = createRoot(document.createElement("div"));
  return new Promise((resolve) => {
    // Only the first call decides the result, as a promise settles once; closing gives undefined.
    const answer = (tag?: ZibObject) => {
      // React may be drawing this very moment.
      queueMicrotask(() => root.unmount());
      resolve(tag);
    };
    root.render(
      <Popup anchor={{ getBoundingClientRect: () => anchor }} onClose={() => answer()} aria-label={label}>
        <div className="w-72 p-1.5">
          <NoteSearch
            label={label}
            autoFocus
            onChoose={async (hit) => {
              // A hit of another type has no note id, so the lookup gets undefined.
              const id = hit.type === "zib" ? hit.zibId : undefined;
              answer(await getZibCollection(currentKnowledgeBaseId()).findOneAsync(id));
            }}
          />
        </div>
      </Popup>,
    );
  });
}
