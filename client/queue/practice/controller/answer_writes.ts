import type { Answer, RecordedAnswer } from "#client/cards/answer_cards.ts";
import { type CardItem, isSameItem } from "../../queue_items.ts";
import type { QueuePorts } from "./queue_ports.ts";

/** Answers on their way to the store. The next card never waits for them, the end of the queue does. */
export class AnswerWrites {
  private readonly pending = new Map<Promise<unknown>, CardItem>();

  constructor(
    private readonly ports: Pick<QueuePorts, "writeAnswer" | "answerWasNotSaved">,
    private readonly onUnsaved: (item: CardItem) => void,
  ) {}

  /** An answer that the user has gone back to gives way to this one. Resolves to nothing when it was not saved. */
  submit(item: CardItem, answer: Answer): Promise<RecordedAnswer | undefined> {
    const writing = this.write(item, answer);
    this.pending.set(writing, item);
    void writing.then(() => this.pending.delete(writing));
    return writing;
  }

  /** Any answer, or one to this card. */
  isSaving(item?: CardItem): boolean {
    return item ? [...this.pending.values()].some((other) => isSameItem(other, item)) : this.pending.size > 0;
  }

  async settled(): Promise<void> {
    while (this.pending.size > 0) await Promise.all(this.pending.keys());
  }

  private async write(item: CardItem, answer: Answer): Promise<RecordedAnswer | undefined> {
    const before = item.inLookbackMode ? await item.extraBackData?.answer : undefined;
    try {
      return await this.ports.writeAnswer(item, before ? { ...answer, replaces: before } : answer);
    } catch (error) {
      this.ports.answerWasNotSaved(error);
      // What was answered before still stands.
      if (!before) this.onUnsaved(item);
      return before;
    }
  }
}
