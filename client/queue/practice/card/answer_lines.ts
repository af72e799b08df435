import type { ZibObject } from "#client/model/zib/zib_object.ts";

/** A line of an answer, with those below it that belong to the answer too. */
export interface AnswerLine {
  zib: ZibObject;
  below: readonly AnswerLine[];
}

/** The lines below a note that its card asks for, from memory. One that nobody has written yet is no answer. Reactive. */
export function answerLinesOf(zib: ZibObject): AnswerLine[] {
  return zib
    .childrenZibLazy()
    .filter((child) => child.reactOnUpdates()?.getIsCardItem())
    .map((child) => ({ zib: child, below: answerLinesOf(child) }))
    .filter((line) => !line.zib.isEmpty() || line.below.length > 0);
}

/** In the order of the note. */
export function withAllBelow(lines: readonly AnswerLine[]): AnswerLine[] {
  return lines.flatMap((line) => [line, ...withAllBelow(line.below)]);
}

export const idsOf = (lines: readonly AnswerLine[]): string[] => lines.map(({ zib }) => zib._id);

/** Differs whenever a card of the note would have to be asked in another way. Reactive. */
export function answerShapeOf(zib: ZibObject): string {
  const shapeOf = (line: AnswerLine) =>
    [
      line.zib._id,
      line.below.length,
      line.zib.getIsListItem(),
      line.zib.getIsCorrectMultipleChoiceAnswerCardItem(),
    ].join();
  return withAllBelow(answerLinesOf(zib)).map(shapeOf).join();
}
