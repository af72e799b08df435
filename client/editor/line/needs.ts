import type { PromptCall, PromptReply } from "#client/ai_calls/calls/prompt_runner.ts";
import type { ImageElement, RichText, RichTextElement, RichTextElementKind } from "#client/records/rich_text.ts";
import { service } from "#libs/shared/service.ts";
import type { CopiedLine } from "../clipboard/copied_lines.ts";
import type { LineEditor } from "./line_editor.ts";
import type { LineEditorPlugin, LinePaste } from "./line_inputs.ts";

/** The two texts of a line. Without a value its Zib has no back side, which is not the same as an empty one. */
export interface LineText {
  key: RichText;
  value?: RichText;
}

/** How lines read and write the text of their Zib. */
// Filled in client/editor/outline/notes/zib_notes.ts
export const lineTexts = service<{
  read(zibId: string): LineText | undefined;
  /**
   * On screen in every other view by the time it returns, on its way to the disk when it resolves. `writtenOn` is the text that
   * the user saw: another window may have changed it since.
   */
  write(zibId: string, text: LineText, writtenOn?: LineText): Promise<void>;
  /** Changes what is stored, now and in each step that undo or redo may bring back. */
  complete?(zibId: string, change: (text: LineText) => LineText): Promise<void>;
  /** Tells every open editor of the Zib to take the text that was just written, also the focused one. */
  triggerExternalTextUpdateVersion(zibId: string): void;
  /** Resolves when no edit of lines is on its way, which would take their texts along. */
  whenEditsAreWritten?(): Promise<void>;
}>("lineTexts");

/** What copied texts have beside their words. */
// Filled in client/editor/outline/provide_outline.ts
export const copiedImages = service<{
  /** To be called in the event, with all that was copied. */
  copyAlong(data: DataTransfer): void;
}>("copiedImages", { copyAlong() {} });

/** For places that take nothing else. What was cut stays where it is, and a message says so. */
// Filled in client/editor/outline/provide_outline.ts
export const pastedWords = service<{ take(paste: LinePaste): string }>("pastedWords", { take: ({ text }) => text });

/** Short messages beside the work, which ask for nothing. */
// Filled in client/start/page_services.ts
export const notices = service<{ info(text: string): void; warn(text: string): void }>("notices");

/** What was drawn into an item that is no text. Without `update`, a changed item is drawn anew. */
export interface ItemDrawing<Item extends RichTextElement = RichTextElement> {
  update?(item: Item): void;
  remove?(): void;
}
export type DrawItem<Item extends RichTextElement = RichTextElement> = (
  host: HTMLElement,
  item: Item,
) => ItemDrawing<Item> | undefined;
export type ItemDrawings = { [Kind in RichTextElementKind]?: DrawItem<Extract<RichTextElement, { i: Kind }>> };

/** Draws references, images, formulas and the like inside a line. Kinds that nobody draws show a plain stand-in. */
// Filled in client/audio/provide_audio.ts
// Filled in client/drawing/provide_drawing.ts
// Filled in client/editor/outline/provide_outline.ts
// Filled in client/editor/provide_commands.ts
export const itemDrawings = service<ItemDrawings>("itemDrawings", {});

/** What a line lets AI do. None of it is offered while it is off, or where nobody does it. */
interface LineAi {
  enableAIFeatures(): boolean;
}

export interface LinePrompt extends Pick<PromptCall, "promptName" | "promptVersion" | "args" | "aiCallId" | "signal"> {
  /** The line from which the texts come. */
  zibId: string;
  /** The user waits for it, and is told when the provider cannot be reached. Other failures are never told. */
  tellsOfOutage?: boolean;
}

// Filled in client/editor/line/provide_line_ai.ts
export const lineAi = service<
  LineAi & {
    /** Nothing when the call has failed. */
    runPrompt(call: LinePrompt): Promise<PromptReply | undefined>;
  }
>("lineAi", { enableAIFeatures: () => false, runPrompt: async () => undefined });

interface ImageReadingRun {
  signal?: AbortSignal;
  onMessage?(html: string): void;
  /** The very one: copies of an image have one address, and each may be cropped to another part. */
  image?: ImageElement;
}

// Filled in client/ai/provide_ai.ts
export const imageReading = service<
  LineAi & {
    /**
     * What stands in an image of the note, by its stored address, as HTML. Nothing when it has no text. `onMessage` gets all that has come
     * so far.
     */
    readImage(url: string, zibId: string, run?: ImageReadingRun): Promise<string | undefined>;
  }
>("imageReading", { enableAIFeatures: () => false, readImage: async () => undefined });

/** Makes cards of questions and answers that were pasted as plain lines, if the user wants that. */
// Filled in client/ai/provide_ai.ts
export const pastedQuestions = service<{ offerCards(lines: readonly CopiedLine[], parentId: string): void }>(
  "pastedQuestions",
  { offerCards() {} },
);

/** Selected words of a line, and what stands around them. Before they are sent, `readSharedWords` takes out what is private. */
export interface SelectedText {
  before: RichText;
  words: RichText;
  after: RichText;
}

// Filled in client/ai_agent/provide_ai_agent.ts
export const selectionTalks = service<
  LineAi & {
    /** Opens a talk about the words. */
    askAboutSelection(selected: SelectedText): void;
  }
>("selectionTalks", { enableAIFeatures: () => false, askAboutSelection() {} });

/** A line that is one of several answers to the question above it. Nothing in it is private. */
export interface AnswerItem {
  cardId: string;
  question: string;
  /** What the other items say: nothing where they are private. */
  others: readonly string[];
}

/** Offers to write the back of a card, or an item of it, while that is empty. Nobody does without a server. */
// Filled in client/ai/provide_ai.ts
export const backWriting = service<{
  pluginFor(line: LineEditor, readItem: () => AnswerItem | undefined): LineEditorPlugin;
}>("backWriting", { pluginFor: () => ({}) });
