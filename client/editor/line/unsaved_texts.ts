import type { RichText } from "#client/records/rich_text.ts";
import { ReactiveMap } from "#client/runtime/signals/reactive_map.ts";

interface UnsavedText {
  text: RichText;
  tries: number;
}

/** What a fault that passes with the second try has held up is nobody's worry. */
const TOLD_AFTER_TRIES = 2;

const unsavedByZibId = new ReactiveMap<string, UnsavedText>("unsavedTexts");

/** A line could not be written, and will be tried again. Until then nothing but this window has its words. */
export function noteUnsaved(zibId: string, text: RichText): void {
  const tries = (unsavedByZibId.getNonReactive(zibId)?.tries ?? 0) + 1;
  unsavedByZibId.set(zibId, { text, tries });
}

export function noteSaved(zibId: string): void {
  unsavedByZibId.delete(zibId);
}

/** The words that the user has to know of: they would be lost with this window. Reactive. */
export function unsavedTexts(): RichText[] {
  const all = unsavedByZibId.entries().map(([, unsaved]) => unsaved);
  return all.filter(({ text, tries }) => text.length > 0 && tries >= TOLD_AFTER_TRIES).map(({ text }) => text);
}

/** Whether anything has failed since it was last written. */
export function hasFailedText(): boolean {
  return unsavedByZibId.size > 0;
}
