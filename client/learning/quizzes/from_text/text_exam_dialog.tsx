import { type ReactElement, useState } from "react";
import { messageOf } from "#client/runtime/message_of.ts";
import { translate } from "#client/runtime/translate.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { TextArea } from "#client/ui/controls/text_field.tsx";
import { closePopup, setPopupContent } from "#client/ui/popups/popup_hosts.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { PracticeExamQuestionStyleSheet, toQuizOptions } from "../setup/practice_exam_sheet.tsx";
import { createExamFromText } from "./text_exam.ts";

export function openTextExamDialog(): void {
  setPopupContent(<TextExamDialog />, {
    "aria-label": translate("Generate AI Quiz"),
    size: "md",
    contentClassName: "p-6",
  });
}

const LONGEST_NAME = 60;

/** Takes a text, then asks what the questions are to be like. */
function TextExamDialog(): ReactElement {
  const [text, setText] = useState("");
  const [isTextGiven, setTextGiven] = useState(false);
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
        onCancel={() => setTextGiven(false)}
        onCreate={async (options) => {
          try {
            await createExamFromText({ examName: nameOf(text), text, options: toQuizOptions(options) });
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
      <h2 className="font-semibold text-lg">{translate("Generate AI Quiz")}</h2>
      <TextArea
        aria-label={translate("Text")}
        placeholder={translate("Paste your text here to create your cards")}
        autoFocus
        rows={10}
        value={text}
        onChange={setText}
      />
      <div className="flex justify-between gap-2">
        <Button onClick={() => void paste()}>{translate("Paste from Clipboard")}</Button>
        <Button kind="primary" size="large" disabled={!text.trim()} onClick={() => setTextGiven(true)}>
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
