import { dequal } from "dequal";
import { findZibThisWasMergedInto } from "#client/model/merging/merge_history.ts";
import { mergeTexts } from "#client/model/rich_text/merged_texts.ts";
import type { RichText, RichTextElement } from "#client/records/rich_text.ts";
import { failures } from "#client/runtime/needs.ts";
import { orAfter, sleep } from "#client/runtime/waiting/sleep.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import type { EditorCommands } from "./editor_commands.ts";
import { lineTextOf, richTextOfLine } from "./line_text.ts";
import { type LineText, lineTexts } from "./needs.ts";
import { noteSaved, noteUnsaved } from "./unsaved_texts.ts";

/** After the last key. */
const PAUSE_MS = 500;
/** After the first key that is not written, however long the typing goes on. */
const LONGEST_WAIT_MS = 2000;
/** The same, in the middle of a word: undo would leave half of it. */
const LONGEST_WAIT_IN_WORD_MS = 3000;
/** The same, while an input method composes: what it shows meanwhile is no step for undo. */
const LONGEST_COMPOSITION_MS = 5000;
/** Some input methods keep the last syllable open until the next key, which may never come. */
const LONGEST_WORD_MS = 10_000;

/**
 * What was typed into a line and is not written yet. A key costs an assignment here; the Zib is written in the next pause.
 * Caches of one Zib (in two panes, or in a portal and the title) share their text, so none can write old words over new ones.
 */
export class ZibTextCache {
  /** The commands of the editor that shows this line, for keys pressed in it. */
  editorCommands?: EditorCommands;
  private readonly pending: PendingText;

  constructor(readonly zibId: string) {
    this.pending = pendingTextOf(zibId);
    this.pending.users++;
    watchPage();
  }

  get dirty(): boolean {
    return this.pending.edit !== undefined;
  }

  /** The texts as the user sees them, written or not. */
  get currentZibCache(): LineText {
    return this.pending.text;
  }

  /** The whole line as its editor shows it. */
  getCurrentRichText(): RichText {
    return richTextOfLine(this.pending.text);
  }

  edit(next: LineText, isComposing = false, isInWord = false): void {
    this.pending.take(next, isComposing, isInWord);
  }

  /** The stored text has changed. Answers whether the line has to show another one: what is typed here stays in it. */
  takeStored(): boolean {
    return this.pending.takeStored();
  }

  /** Resolves when everything typed until now is written. Does nothing when nothing was. */
  flush(): Promise<void> {
    return this.pending.flush();
  }

  /** Writes what is typed until now, when the text may be another one already. Nothing, when all is written. */
  writeTypedUntilNow(): (() => Promise<void>) | undefined {
    return this.pending.writeEditOfNow();
  }

  /** The write that runs is over, whether or not it has failed. */
  whenWritten(): Promise<void> {
    return this.pending.whenWritten();
  }

  replace(next: LineText): Promise<void> {
    return replaceZibText(this.zibId, () => next);
  }

  /** The line is gone: writes what is left. */
  dispose(): Promise<void> {
    this.pending.users--;
    const flushed = this.flush();
    this.pending.forgetIfDone();
    return flushed;
  }
}

/**
 * The one road on which code, and not the user, writes the text of a line. `change` is given what the user has typed, and
 * nothing typed before comes back over its result.
 */
export async function replaceZibText(zibId: string, change: (current: LineText) => LineText): Promise<void> {
  // The line is gone, and nobody here knows its words.
  if (!pendingByZibId.get(zibId)?.edit && !lineTexts().read(zibId)) return;
  const pending = pendingTextOf(zibId);
  const isBehindAnotherWrite = pending.isWriting;
  pending.take(change(pending.text));
  const flushed = pending.flush();
  // Lines show the cache's text, so the next key already continues on the new one.
  lineTexts().triggerExternalTextUpdateVersion(zibId);
  await flushed;
  if (isBehindAnotherWrite) lineTexts().triggerExternalTextUpdateVersion(zibId);
}

/** For what arrives a moment after it was asked for: what the user has done meanwhile is written before it, step by step. */
export async function replaceZibTextLater(zibId: string, change: (current: LineText) => LineText): Promise<void> {
  await whenEditsHaveTakenTexts();
  await pendingByZibId.get(zibId)?.flush();
  // It may have been joined with another line.
  const joined = lineTexts().read(zibId) ? undefined : await findZibThisWasMergedInto(zibId, currentKnowledgeBaseId());
  await replaceZibText(joined ?? zibId, change);
}

/**
 * What nobody has done and nobody takes back, such as the address of an image that was fetched. Typed texts get it too, and
 * are written when they would have been: they belong to edits. `change` may meet a text twice.
 */
export function completeZibText(zibId: string, change: (text: LineText) => LineText): Promise<void> {
  return pendingTextOf(zibId).complete(change);
}

/** Ended earlier, an input method would leave half a word. */
export async function whenComposed(isComposing: () => boolean): Promise<void> {
  const giveUpAt = Date.now() + LONGEST_WORD_MS;
  while (isComposing() && Date.now() < giveUpAt) await sleep(100);
}

export function withElements(
  { key, value }: LineText,
  change: (element: RichTextElement) => RichTextElement,
): LineText {
  const remap = (text: RichText) => text.map((item) => (typeof item === "string" ? item : change(item)));
  return { key: remap(key), ...(value && { value: remap(value) }) };
}

/**
 * Before undo, before the page goes, before anything reads stored texts of many lines. Fails when one could not be written,
 * and only after all others are.
 */
export async function flushAllTextCaches(): Promise<void> {
  const results = await Promise.allSettled([...pendingByZibId.values()].map((pending) => pending.flush()));
  const failed = results.find((result) => result.status === "rejected");
  if (failed) throw failed.reason;
}

/** Whether a page that is left now would lose words. */
export function hasUnwrittenText(): boolean {
  return [...pendingByZibId.values()].some((pending) => pending.edit !== undefined || pending.isWriting);
}

/** Every Zib with a line on screen or with words to write. */
const pendingByZibId = new Map<string, PendingText>();

function pendingTextOf(zibId: string): PendingText {
  let pending = pendingByZibId.get(zibId);
  if (!pending) pendingByZibId.set(zibId, (pending = new PendingText(zibId)));
  return pending;
}

class PendingText {
  /** How many caches share it. */
  users = 0;
  /** The last edit, until it is written. */
  edit?: LineText;
  /** The stored text that it began with. */
  private base?: LineText;
  private writing?: Promise<void>;
  /** Texts that go with edits whose turn has not come. */
  private readonly taken = new Set<LineText>();
  /** Edits are counted, so that none is written behind a later one. */
  private lastEdit = 0;
  private lastWritten = 0;
  private timer?: ReturnType<typeof setTimeout>;
  private firstKeyAt = 0;
  private lastKeyAt = 0;
  private isComposing = false;
  private isInWord = false;
  /** Another text has come during a write. */
  private hasMissedStored = false;

  constructor(private readonly zibId: string) {}

  get isWriting(): boolean {
    return this.writing !== undefined;
  }

  get text(): LineText {
    return this.edit ?? lineTexts().read(this.zibId) ?? { key: [] };
  }

  /** Another window may write in the same line. While this one does, nobody can tell whose the stored text is. */
  takeStored(): boolean {
    const stored = lineTexts().read(this.zibId);
    if (!this.edit) return true;
    if (!stored || !this.base || isSameText(stored, this.base)) return false;
    if (this.writing) this.hasMissedStored = true;
    if (this.writing || this.isComposing) return false;
    const [base, theirs] = [this.base, stored].map(richTextOfLine) as [RichText, RichText];
    const merge = (mine: LineText) => lineTextOf(mergeTexts(base, richTextOfLine(mine), theirs));
    const edit = merge(this.edit);
    for (const text of this.taken) Object.assign(text, { value: undefined }, merge(text));
    this.base = stored;
    this.take(edit);
    return true;
  }

  /** Otherwise the line would go on showing an older text, and the next key would write that. */
  private showMissedStored(): void {
    if (!this.hasMissedStored) return;
    this.hasMissedStored = false;
    // What had come was the text before this write, which needs no line drawn anew under the pointer.
    if (this.base && isSameText(lineTexts().read(this.zibId), this.base)) return;
    if (this.takeStored()) lineTexts().triggerExternalTextUpdateVersion(this.zibId);
  }

  take(next: LineText, isComposing = false, isInWord = false): void {
    if (!this.edit) this.base = lineTexts().read(this.zibId);
    this.edit = next;
    this.lastEdit++;
    this.lastKeyAt = Date.now();
    const isWordOver = (this.isComposing && !isComposing) || (this.isInWord && !isInWord);
    this.isComposing = isComposing;
    this.isInWord = isInWord;
    if (this.timer === undefined) this.firstKeyAt = this.lastKeyAt;
    else if (!isWordOver) return;
    clearTimeout(this.timer);
    this.timer = setTimeout(() => this.onTimer(), isWordOver ? 0 : PAUSE_MS);
  }

  async flush(): Promise<void> {
    await this.writeEditOfNow()?.();
  }

  writeEditOfNow(): (() => Promise<void>) | undefined {
    const { edit, lastEdit } = this;
    if (!edit) return undefined;
    this.taken.add(edit);
    return () =>
      this.inTurn(async () => {
        this.taken.delete(edit);
        if (lastEdit <= this.lastWritten) return;
        if (edit === this.edit) this.stopTimer();
        this.lastWritten = lastEdit;
        await this.write(edit);
      });
  }

  async complete(change: (text: LineText) => LineText): Promise<void> {
    // A line that takes another text ends what an input method composes in it, in the middle of a word.
    if (this.isComposing) await whenComposed(() => this.isComposing && this.users > 0);
    await this.inTurn(async () => {
      await lineTexts().complete?.(this.zibId, change);
      for (const text of new Set([...this.taken, this.edit, this.base])) if (text) Object.assign(text, change(text));
      lineTexts().triggerExternalTextUpdateVersion(this.zibId);
    });
  }

  async whenWritten(): Promise<void> {
    await this.writing?.catch(() => {});
  }

  /** One write at a time; what was typed meanwhile goes with the next. */
  private async inTurn(write: () => Promise<void>): Promise<void> {
    while (this.writing) await this.writing.catch(() => {});
    this.writing = write();
    try {
      await this.writing;
    } finally {
      this.writing = undefined;
      this.showMissedStored();
      this.forgetIfDone();
    }
  }

  forgetIfDone(): void {
    if (this.users === 0 && !this.edit && !this.writing) pendingByZibId.delete(this.zibId);
  }

  private async write(edit: LineText): Promise<void> {
    const { key, value } = edit;
    const { base } = this;
    this.base = edit;
    try {
      await lineTexts().write(this.zibId, value === undefined ? { key } : { key, value }, base);
      if (this.edit === edit) this.edit = undefined;
      noteSaved(this.zibId);
    } catch (error) {
      noteUnsaved(this.zibId, richTextOfLine(this.text));
      this.lastWritten = 0;
      if (!isSameText(lineTexts().read(this.zibId), edit)) this.base = base;
      // The words are kept, and tried again.
      this.timer ??= setTimeout(() => this.onTimer(), LONGEST_WAIT_MS);
      throw error;
    }
  }

  /** A timer that is not moved at every key: it looks how long ago the last one was. */
  private onTimer(): void {
    this.stopTimer();
    const due = this.isComposing
      ? this.firstKeyAt + LONGEST_COMPOSITION_MS
      : Math.min(
          this.lastKeyAt + PAUSE_MS,
          this.firstKeyAt + (this.isInWord ? LONGEST_WAIT_IN_WORD_MS : LONGEST_WAIT_MS),
        );
    const wait = due - Date.now();
    if (wait > 0) this.timer = setTimeout(() => this.onTimer(), wait);
    else this.writeInPause().catch((error) => failures().report(error, "writing a line"));
  }

  private async writeInPause(): Promise<void> {
    await whenEditsHaveTakenTexts();
    await this.flush();
  }

  private stopTimer(): void {
    clearTimeout(this.timer);
    this.timer = undefined;
  }
}

function isSameText(text: LineText | undefined, other: LineText): boolean {
  return text !== undefined && dequal(richTextOfLine(text), richTextOfLine(other));
}

/** An edit that is on its way may take a text along, and undo is to take back both at once. */
async function whenEditsHaveTakenTexts(): Promise<void> {
  await orAfter(LONGEST_WAIT_MS, lineTexts().whenEditsAreWritten?.());
}

let isWatchingPage = false;

/** A page that is hidden may be ended without another word. */
function watchPage(): void {
  if (isWatchingPage || typeof document === "undefined") return;
  isWatchingPage = true;
  const flush = () => {
    flushAllTextCaches().catch((error) => failures().report(error, "writing lines of a page that is left"));
  };
  document.addEventListener("visibilitychange", () => {
    if (document.visibilityState === "hidden") flush();
  });
  window.addEventListener("pagehide", flush);
  // Whoever goes on in another window finds the words there.
  window.addEventListener("blur", () => void whenEditsHaveTakenTexts().then(flush));
}
