import { dequal } from "dequal";
import { length, substring } from "#client/model/rich_text/positions.ts";
import type { RichText } from "#client/records/rich_text.ts";
import { linearEditorTextToRichText, richTextToLinearEditorText } from "./items/conversion.ts";
import { itemLength, type LinearItem } from "./items/items.ts";
import { sliceItems } from "./items/points.ts";
import { deleteRange, replaceStretch, setSelectionOffset } from "./items/transforms.ts";
import type { LineEditor } from "./line_editor.ts";
import { lineTextOf, richTextOfLine } from "./line_text.ts";
import { replaceZibTextLater, whenComposed } from "./zib_text_cache.ts";

/**
 * Where the caret stood when something was pasted that takes a moment to arrive. It arrives there, although the user may
 * have written on or gone to another line, and it moves no caret but the one behind it.
 */
export class KeptPlace {
  /** Those of a line, in the order in which something was pasted. */
  private static readonly ofLines = new WeakMap<LineEditor, KeptPlace[]>();
  private items: readonly LinearItem[];
  /** In the items, where placeholders count too. */
  private from: number;
  private to: number;
  readonly zibId: string;

  constructor(readonly line: LineEditor) {
    const { core, inputs } = line;
    this.zibId = inputs.place?.text?.noteId() ?? inputs.contextZibId!;
    const { anchor, focus } = core.selectionOffsets() ?? { anchor: core.length, focus: core.length };
    this.items = core.text;
    [this.from, this.to] = [Math.min(anchor, focus), Math.max(anchor, focus)];
    KeptPlace.ofLines.set(line, [...(KeptPlace.ofLines.get(line) ?? []), this]);
  }

  /** The line is live, and its text is the same. */
  get isUntouched(): boolean {
    return !this.line.isDisposed && this.line.core.text === this.items;
  }

  /** Nothing is left beside what is pasted there. */
  get isWholeText(): boolean {
    return this.isUntouched && this.to - this.from === this.line.core.length;
  }

  removeSelectedText(): void {
    const { core } = this.line;
    if (this.isUntouched) deleteRange(core, core.selectionAt(this.from, this.to));
  }

  /** In place of what was selected. */
  async insert(richText: RichText): Promise<void> {
    const { line } = this;
    if (line.isComposing) {
      await whenComposed(() => !line.isDisposed && line.isComposing);
      // Undo takes back what was pasted without the word.
      if (!line.isDisposed) line.endTyping();
    }
    const places = KeptPlace.ofLines.get(line) ?? [];
    const later = places.slice(places.indexOf(this) + 1);
    KeptPlace.ofLines.set(
      line,
      places.filter((place) => place !== this),
    );
    const inserted = richTextToLinearEditorText(richText);
    for (const place of later) place.goBehind(this, inserted);
    if (line.isDisposed) {
      const half = line.inputs.place?.text?.half;
      await replaceZibTextLater(this.zibId, (text) => {
        const now = half ? (text[half] ?? []) : richTextOfLine(text);
        const [from, to] = this.stretchIn(now);
        const next = [...substring(now, 0, from), ...richText, ...substring(now, to)];
        return half ? { ...text, [half]: next } : lineTextOf(next);
      });
      return;
    }
    line.endCurrentActiveComposition();
    const { core } = line;
    const [from, to] = this.isUntouched ? [this.from, this.to] : this.stretchIn(line.richText);
    const selected = core.selectionOffsets();
    const lengthBefore = core.length;
    replaceStretch(core, from, to, inserted);
    const follow = (offset: number) => (offset < from ? offset : Math.max(offset, to) + core.length - lengthBefore);
    if (selected) setSelectionOffset(core, follow(selected.anchor), follow(selected.focus));
  }

  /** What was pasted before has arrived. What was pasted later stands behind it, whichever comes first. */
  private goBehind(earlier: KeptPlace, inserted: readonly LinearItem[]): void {
    const { from, to } = earlier;
    if (from > this.from) return;
    const [before, after] = [sliceItems(this.items, 0, from), sliceItems(this.items, to, Number.POSITIVE_INFINITY)];
    const added = inserted.reduce((sum, item) => sum + itemLength(item), from - to);
    this.items = [...before, ...inserted, ...after];
    this.from = Math.max(from, this.from + added);
    this.to = Math.max(this.from, this.to + added);
  }

  /** By what stood before it or, when that has changed, by what stood behind it. */
  private stretchIn(now: RichText): [from: number, to: number] {
    const part = (from: number, to: number) => linearEditorTextToRichText(sliceItems(this.items, from, to));
    const [before, after] = [part(0, this.from), part(this.to, Number.POSITIVE_INFINITY)];
    const [start, end] = [length(before), Math.max(0, length(now) - length(after))];
    if (dequal(now, part(0, Number.POSITIVE_INFINITY))) return [start, end];
    return dequal(substring(now, 0, start), before) ? [start, start] : [end, end];
  }
}
