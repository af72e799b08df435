import { type ReactElement, useState } from "react";
import { outlineTextOf } from "#client/ai/cards/outline_text.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { messageOf } from "#client/runtime/message_of.ts";
import { translate } from "#client/runtime/translate.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { TextArea } from "#client/ui/controls/text_field.tsx";
import { useKeptDraft } from "#client/ui/hooks/use_kept_draft.ts";
import { closePopup, setPopupContent } from "#client/ui/popups/popup_hosts.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { PracticeExamQuestionStyleSheet, toQuizOptions } from "../setup/practice_exam_sheet.tsx";
import { stylesOfAnyText } from "../writing/quiz_options.ts";
import { createExamFromText } from "./text_exam.ts";

interface GivenText {
  title?: string;
  text: string;
  /** The notes from which it comes. */
  sourceZibs?: readonly ZibObject[];
}

/** Without a text it asks for one. */
export function openTextExamDialog(given?: GivenText): void {
  setPopupContent(<TextExamDialog given={given} />, {
    "aria-label": translate("Generate AI Quiz"),
    size: "md",
  });
}

const LONGEST_NAME = 60;

/** Nothing private is in the text. */
export async function openExamOfNotes(notes: readonly ZibObject[]): Promise<void> {
  const title = notes[0]?.getKeyAsString();
  openTextExamDialog({ title, text: await outlineTextOf(notes), sourceZibs: notes });
}

/** Takes a text, then asks what the questions are to be like. */
function TextExamDialog({ given }: { given?: GivenText }): ReactElement {
  const typed = useKeptDraft("textExam");
  const changed = useState(given?.text ?? "");
  const [text, setText] = given ? changed : typed;
  const [isTextGiven, setTextGiven] = useState(!!given?.text.trim());
  const paste = async () => {
    try {
      const pasted = await navigator.clipboard.readText();
      if (pasted.trim()) setText(pasted);
      else toast.error(translate("Couldn't find any text on your clipboard"));
    } catch {
      toast.error(translate("Couldn't paste from your clipboard."));
    }
  };
  if (isTextGiven) {
    return (
      <PracticeExamQuestionStyleSheet
        fittingQuestionStyles={stylesOfAnyText}
        onCancel={() => setTextGiven(false)}
        onCreate={async (options) => {
          try {
            await createExamFromText({
              examName: nameOf(given?.title || text),
              text,
              options: toQuizOptions(options),
              sourceZibs: given?.sourceZibs,
            });
            setText("");
            closePopup();
          } catch (error) {
            toast.error(messageOf(error));
          }
        }}
      />
    );
  }
  return (
    <div className="flex flex-col gap-4">
      <h2 className="font-semibold text-base">{translate("Generate AI Quiz")}</h2>
      <TextArea
        aria-label={translate("Text")}
        placeholder={translate("Paste your text here to create your cards")}
        autoFocus
        rows={10}
        value={text}
        onChange={setText}
      />
      <div className="flex flex-wrap justify-end gap-2">
        <Button className="me-auto" onClick={() => void paste()}>
          {translate("Paste from Clipboard")}
        </Button>
        <Button onClick={() => closePopup()}>{translate("Cancel")}</Button>
        <Button kind="primary" disabled={!text.trim()} onClick={() => setTextGiven(true)}>
          {translate("Generate Quiz")}
        </Button>
      </div>
    </div>
  );
}

function nameOf(text: string): string {
  const [first = ""] = text.trim().split("\n");
  const title = first.replace(/^#+\s*/, "").trim();
  const short = title.length > LONGEST_NAME ? `${title.slice(0, LONGEST_NAME).trimEnd()}…` : title;
  return translate("Quiz on {{sectionTitle}}", { sectionTitle: short });
}
