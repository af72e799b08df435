import { type ReactElement, useState } from "react";
import { sharedName } from "#client/model/zib/shared_text.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { messageOf } from "#client/runtime/values/message_of.ts";
import { useKeptDraft } from "#client/ui/hooks/use_kept_draft.ts";
import { closePopup, setPopupContent } from "#client/ui/popups/popup_hosts.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { startQuizOn } from "../setup/new_quiz.ts";
import { PracticeExamQuestionStyleSheet, toQuizOptions } from "../setup/practice_exam_sheet.tsx";
import { stylesOfAnyText } from "../writing/quiz_options.ts";
import { GivenText, nameOfText } from "./given_text.tsx";
import { createExamFromText } from "./text_exam.ts";
import { textOfNotes } from "./text_of_notes.ts";

interface TextToAskAbout {
  title?: string;
  text: string;
  /** The notes from which it comes. */
  sourceZibs?: readonly ZibObject[];
}

/** Without a text it asks for one. `near`: the quiz goes into the same folder. */
export function openTextExamDialog(given?: TextToAskAbout, near?: ZibObject): void {
  setPopupContent(<TextExamDialog given={given} near={near} />, {
    "aria-label": translate("Generate AI Quiz"),
    size: "md",
  });
}

/** Nothing private is in the text. */
export async function openExamOfNotes(notes: readonly ZibObject[]): Promise<void> {
  const { isCut, sourceZibs, text } = await textOfNotes(notes);
  const [first, ...others] = sourceZibs as [ZibObject, ...ZibObject[]];
  // A whole book is asked about in parts.
  if (isCut && others.length === 0) await startQuizOn(first);
  else openTextExamDialog({ title: sharedName(first), text, sourceZibs });
}

/** Takes a text, then asks what the questions are to be like. */
function TextExamDialog({ given, near }: { given?: TextToAskAbout; near?: ZibObject }): ReactElement {
  const typed = useKeptDraft("textExam");
  const changed = useState(given?.text ?? "");
  const [text, setText] = given ? changed : typed;
  const [isTextGiven, setTextGiven] = useState(!!given?.text.trim());
  if (isTextGiven) {
    return (
      <PracticeExamQuestionStyleSheet
        fittingQuestionStyles={stylesOfAnyText}
        onCancel={() => setTextGiven(false)}
        onCreate={async (options) => {
          try {
            const isBegun = await createExamFromText({
              examName: translate("Quiz on {{sectionTitle}}", { sectionTitle: nameOfText(given?.title || text) }),
              ...{ near, text },
              options: toQuizOptions(options),
              sourceZibs: given?.sourceZibs,
            });
            // Who has to sign up first finds it here again.
            if (isBegun) setText("");
            closePopup();
          } catch (error) {
            toast.error(messageOf(error));
          }
        }}
      />
    );
  }
  return (
    <GivenText
      title={translate("Generate AI Quiz")}
      action={translate("Generate Quiz")}
      text={text}
      onChange={setText}
      onDone={() => setTextGiven(true)}
    />
  );
}
