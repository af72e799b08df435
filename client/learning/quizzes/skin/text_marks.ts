/** What a student has marked in a text: letters are counted without blanks, as `ShownText` does. */
export interface TextMark {
  start: number;
  end: number;
  type: "highlight" | "strikethrough";
  /** Marks belong to the mode in which they were made. */
  mode: "study" | "test";
  /** Nothing for those in a passage, which several questions are about. */
  questionId?: string;
}

export type MarkedPlace = Pick<TextMark, "start" | "end" | "questionId">;
type MarkKind = Pick<TextMark, "type" | "mode">;

/** Marks of other kinds and texts stay. One that reaches further keeps what lies outside. */
function withoutMarks(marks: readonly TextMark[], place: MarkedPlace, kind: MarkKind): TextMark[] {
  return marks.flatMap((mark) => {
    if (!isOfKind(mark, kind) || !overlaps(mark, place)) return mark;
    const parts = [
      { ...mark, end: place.start },
      { ...mark, start: place.end },
    ];
    return parts.filter(({ start, end }) => start < end);
  });
}

/** Takes the kind away where some of it is there already. */
export function toggledMark(marks: readonly TextMark[], place: MarkedPlace, kind: MarkKind): TextMark[] {
  const isThere = marks.some((mark) => isOfKind(mark, kind) && overlaps(mark, place));
  return isThere ? withoutMarks(marks, place, kind) : [...marks, { ...place, ...kind }];
}

const isOfKind = (mark: TextMark, { type, mode }: MarkKind) => mark.type === type && mark.mode === mode;

const overlaps = (mark: TextMark, { start, end, questionId }: MarkedPlace) =>
  mark.questionId === questionId && mark.start < end && start < mark.end;
