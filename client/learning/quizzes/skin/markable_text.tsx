import { type ReactElement, type ReactNode, useEffect, useRef } from "react";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { createNestedSetting, NOT_FOR_UNDO } from "#client/settings/setting_definition.ts";
import { SettingSyncType } from "#client/storage/documents/settings_stores.ts";
import { highlightNamed } from "#client/ui/display/painted_text.ts";
import { ShownText } from "../../plan/state/shown_text.ts";
import "./text_marks.css";
import { type TextMark, toggledMark } from "./text_marks.ts";

/** By passage; a question without one has marks of its own. */
const marksByPassage = createNestedSetting<TextMark[]>({ key: "mcqHighlights", syncType: SettingSyncType.Sync });

interface MarkableTextProps {
  passageId: string;
  /** Nothing for the passage itself. */
  questionId?: string;
  mode: TextMark["mode"];
  /** What the right answer rests on. Nothing before it is shown. */
  evidence?: string;
  children: ReactNode;
}

/** A text in which a student can highlight words and cross them out. The marks are painted over it and stay. */
export function MarkableText({ passageId, questionId, mode, evidence, children }: MarkableTextProps): ReactElement {
  const root = useRef<HTMLDivElement>(null);
  useEffect(() => {
    const element = root.current!;
    let undo = () => {};
    const paint = () => {
      undo();
      const text = new ShownText(element);
      const marks = (marksByPassage.getNested(passageId) ?? []).filter(
        (mark) => mark.mode === mode && mark.questionId === questionId,
      );
      const painted = marks.map(({ type, start, end }) => ({ name: `quiz-${type}`, range: text.rangeOf(start, end) }));
      if (evidence) painted.push(...text.findAll(evidence).map((range) => ({ name: "quiz-evidence", range })));
      for (const { name, range } of painted) if (range) highlightNamed(name).add(range);
      undo = () => {
        for (const { name, range } of painted) if (range) highlightNamed(name).delete(range);
      };
    };
    const painting = Tracker.autorun(paint, "MarkableText");
    // Formulas and pictures come later, and take their places in the text.
    const observer = new MutationObserver(() => painting.invalidate());
    observer.observe(element, { childList: true, subtree: true });
    return () => {
      observer.disconnect();
      painting.stop();
      undo();
    };
  }, [passageId, questionId, mode, evidence]);
  return (
    <div ref={root} data-passage={passageId} data-question={questionId}>
      {children}
    </div>
  );
}

/** Marks the selected words, or takes their marks away. Answers whether there were some. */
export async function toggleMarkOfSelection({ type, mode }: Pick<TextMark, "type" | "mode">): Promise<boolean> {
  const selection = getSelection();
  const range = selection?.rangeCount ? selection.getRangeAt(0) : undefined;
  const start = range?.startContainer;
  const root = (start instanceof Element ? start : start?.parentElement)?.closest<HTMLElement>("[data-passage]");
  const place = range && root && new ShownText(root).placeOf(range);
  if (!place) return false;
  const { passage, question: questionId } = root.dataset;
  selection!.removeAllRanges();
  await marksByPassage.setNested(
    passage!,
    (marks = []) => toggledMark(marks, { ...place, ...(questionId && { questionId }) }, { type, mode }),
    NOT_FOR_UNDO,
  );
  return true;
}
