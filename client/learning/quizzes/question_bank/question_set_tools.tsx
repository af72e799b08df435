/*
 * Offers a menu that edits the question set behind the question on screen. Each edit is a function
 * from set to set that goes through change: it reads the set from the exam the store hands over,
 * applies the edit, and withQuestionSet derives the questions again and decides whether the
 * answers stay. Text edits first open a dialog and run on saving.
 */
import { type ReactElement, useState } from "react";
import type { PracticeExam, PracticeExamQuestion } from "#client/records/practice_exam.ts";
import { translate } from "#client/runtime/translate.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { TextArea } from "#client/ui/controls/text_field.tsx";
import { downloadText } from "#client/ui/download_text.ts";
import { ChevronDownIcon } from "#client/ui/icons/icons.ts";
import { Menu } from "#client/ui/popups/menu.tsx";
import { closePopup, setPopupContent } from "#client/ui/popups/popup_hosts.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { examStore } from "../exam/exam_store.ts";
import { withQuestionSet } from "./open_question_set.ts";
import {
  type QuestionSet,
  readQuestionSet,
  withAlternativePassage,
  withMovedQuestion,
  withPassageText,
  withQuestionText,
} from "./question_set.ts";

interface QuestionSetToolsProps {
  examId: string;
  exam: PracticeExam;
  /** The question on screen. */
  stored: PracticeExamQuestion;
}

/** For those who look after the questions: changes them where they are asked. */
export function QuestionSetTools({ exam, examId, stored }: QuestionSetToolsProps): ReactElement {
  const { bankQuestionId = "", question, questionSet: { id: passageId = "", stimulus = "" } = {} } = stored;
  // Works on the exam passed in by the store, not on the one rendered here, since a dialog may
  // have been open for a while. An exam whose set can't be read is returned as it is.
  const change = (edit: (set: QuestionSet) => QuestionSet) =>
    examStore.change(examId, exam.learnPdfZibId, (now) => {
      const set = readQuestionSet(now.questionSetJson ?? "");
      return set ? withQuestionSet(now, edit(set)) : now;
    });
  // The edit gets the set only on saving; the dialog itself holds nothing but the text.
  const editText = (title: string, text: string, edit: (set: QuestionSet, text: string) => QuestionSet) =>
    setPopupContent(<TextEditor text={text} onSave={(edited) => change((set) => edit(set, edited))} />, {
      ...{ title, size: "md" },
      allowCloseButtonToCancel: true,
    });
  // A move can take the question out of the exam, because the spare half of a pair is not asked:
  // with a and b on ice and c alone, moving a leaves b and c, and a new attempt begins. When no
  // move is possible, the set goes back unchanged, so the questions keep their ids and order.
  const move = () =>
    change((set) => {
      const moved = withMovedQuestion(set, bankQuestionId, passageId);
      if (!moved) toast.error(translate("No pair found"));
      return moved ?? set;
    });
  return (
    <Menu
      options={[
        {
          label: translate("Edit the question"),
          action: () =>
            editText(translate("Edit the question"), question, (set, text) =>
              withQuestionText(set, passageId, bankQuestionId, text),
            ),
        },
        ...(stimulus
          ? [
              {
                label: translate("Edit the passage"),
                // The text belongs to the passage, so this changes it for all questions on it, not
                // just the one on screen.
                action: () =>
                  editText(translate("Edit the passage"), stimulus, (set, text) =>
                    withPassageText(set, passageId, text),
                  ),
              },
            ]
          : []),
        { label: translate("Swap in the alternative passage"), action: () => void change(withAlternativePassage) },
        { label: translate("Move the question to the other passage"), action: () => void move() },
        "divider",
        { label: translate("Save as a file"), action: () => save(exam) },
      ]}
    >
      <Button kind="quiet" endEnhancer={ChevronDownIcon}>
        {translate("Edit")}
      </Button>
    </Menu>
  );
}

/**
 * The text given is only the starting value; later changes to it don't reach the field. Blank text
 * can't be saved, and spaces around it are cut off. The popup closes once onSave has resolved, so
 * after a failed save it stays open with the text still in it.
 */
function TextEditor({ text, onSave }: { text: string; onSave(text: string): Promise<void> }): ReactElement {
  const [edited, setEdited] = useState(text);
  return (
    <div className="flex flex-col gap-4">
      <TextArea aria-label={translate("Text")} autoFocus rows={10} value={edited} onChange={setEdited} />
      <Button
        kind="primary"
        className="self-end"
        disabled={!edited.trim()}
        onClick={() => void onSave(edited.trim()).then(() => closePopup())}
      >
        {translate("Save")}
      </Button>
    </div>
  );
}

/**
 * Writes the stored JSON as it is, spare sets included, so the file can be opened again as a
 * question set. Opening cuts .json off the name, and here it is put back.
 */
function save({ examName, questionSetJson = "" }: PracticeExam): void {
  downloadText(questionSetJson, `${examName}.json`, "application/json");
}
