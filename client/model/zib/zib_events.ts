import type { RichText } from "#client/records/rich_text.ts";
import { EventHub } from "#client/runtime/signals/event_hub.ts";

/** Which properties the Zib has, or could have, may differ now. Without `zibId` this concerns every Zib. */
export const propertiesChanged = new EventHub<{ owner: string; zibId?: string }>("propertiesChanged");

/** Whoever shows the merged Zibs, which are gone now, shows the survivor from now on. */
export const zibsMerged = new EventHub<{ owner: string; survivorId: string; mergedIds: string[] }>("zibsMerged");

export interface TextChange {
  _id: string;
  knowledgeBaseId: string;
  previous: RichText | undefined;
  next: RichText | undefined;
}

/** Told after this thread has written another key or value of a Zib. */
export const zibChangeListeners = {
  key: new EventHub<TextChange>("zibKeyChanged"),
  value: new EventHub<TextChange>("zibValueChanged"),
};
