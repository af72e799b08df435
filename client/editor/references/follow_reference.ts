import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { CURRENT_KNOWLEDGE_BASE } from "#client/storage/ids/knowledge_base_id.ts";

/** Leads to the note. With Control or the middle button it opens in a new tab, with Shift beside this one. */
export function followOnClick(host: HTMLElement, zibId: () => string): () => void {
  const listening = new AbortController();
  const { signal } = listening;
  // Otherwise the line would take the caret before it is left.
  const keepCaret = (event: Event) => {
    event.preventDefault();
    event.stopPropagation();
  };
  host.addEventListener("pointerdown", (event) => event.button < 2 && keepCaret(event), { signal });
  host.addEventListener("mousedown", (event) => event.button < 2 && keepCaret(event), { signal });
  const follow = (event: MouseEvent) => {
    if (event.button > 1) return;
    keepCaret(event);
    void openReferencedNote(zibId(), placeToOpen(event));
  };
  host.addEventListener("click", follow, { signal });
  host.addEventListener("auxclick", follow, { signal });
  return () => listening.abort();
}

interface PlaceToOpen {
  openInNewTab: boolean;
  openInNewPane: boolean;
}

export function placeToOpen({ button, ctrlKey, metaKey, shiftKey }: MouseEvent): PlaceToOpen {
  return { openInNewTab: ctrlKey || metaKey || button === 1, openInNewPane: shiftKey };
}

export async function openReferencedNote(zibId: string, options?: PlaceToOpen): Promise<void> {
  void recordUsage("clickReference");
  const zib = await getZibCollection(CURRENT_KNOWLEDGE_BASE).findOneAsync(zibId);
  await zib?.goToZib(options);
}
