/*
 * Lets the learner tick the materials that an exam covers, in a popup styled as a chat with the
 * tutor. The ticks start from the ids that the caller passes in and live in local state until the
 * main button is pressed. Then the choice is written to the exam, the popup closes, and the caller
 * gets the chosen ids to go on with. The quick replies close the popup and lead elsewhere without
 * writing the ticks.
 */
import { type ReactElement, useState } from "react";
import { pages } from "#client/model/decks/needs.ts";
import { titleOrUntitled } from "#client/model/zib/title_or_untitled.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { messageOf } from "#client/runtime/values/message_of.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { Checkbox } from "#client/ui/controls/checkbox.tsx";
import { StaggeredTutorMessages, TutorChatBubble } from "#client/ui/display/tutor_chat.tsx";
import { useAsyncAction } from "#client/ui/hooks/use_async.ts";
import { ArrowLeftIcon, BookOpenTextIcon, UndoIcon } from "#client/ui/icons/icons.ts";
import { GraduationCapMascot } from "#client/ui/mascot/graduation_cap_mascot.tsx";
import { closePopup, setPopupContent } from "#client/ui/popups/popup_hosts.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { isCourse } from "../record/course_items.ts";
import { continueExamSessionWithMaterials, type ExamMaterials, isWithoutWords } from "./exam_session.ts";

/** The tutor asks what the exam covers, and goes on with questions about it. */
export function openExamSessionPopup(session: Omit<ExamSessionProps, "title">): void {
  // An exam name that is empty falls through to the title of the note.
  const title = session.exam.getExamName() || titleOrUntitled(session.exam);
  setPopupContent(<ExamSession title={title} {...session} />, { title });
}

interface ExamSessionProps {
  exam: ZibObject;
  title: string;
  materials: ExamMaterials;
  /**
   * Called after the choice is stored and the popup has closed, with the ids in the order of the
   * materials.
   */
  onContinue(chosenIds: readonly string[]): void;
  /** For questions about what was not known the last time. */
  onMissed(): void;
  /** To what was chosen before. */
  onBack?(): void;
}

function ExamSession({ exam, title, materials, onBack, onContinue, onMissed }: ExamSessionProps): ReactElement {
  // The passed ids are read on the first render. Later changes of the prop don't overwrite what
  // the learner has ticked.
  const [chosen, setChosen] = useState<ReadonlySet<string>>(new Set(materials.chosenIds));
  const start = useAsyncAction(async () => {
    // Goes through the materials and not through the set, whose order is that of the clicks. With
    // a, b and c on offer, ticking c and then a gives a, c. An id that is not among the materials
    // drops out.
    const inOrder = materials.all.flatMap(({ _id }) => (chosen.has(_id) ? _id : []));
    try {
      // If this write fails, the popup stays open with its ticks and the error appears as a toast,
      // since closing and going on come after it.
      await continueExamSessionWithMaterials(exam, inOrder);
      await closePopup();
      onContinue(inOrder);
    } catch (error) {
      toast.error(messageOf(error));
    }
  });
  const toggle = (id: string) => {
    // React compares state by identity, so a changed copy is needed for the list to be drawn
    // again.
    const next = new Set(chosen);
    // Deleting returns false when the id was not in the set, and that is the case in which it has
    // to be added.
    if (!next.delete(id)) next.add(id);
    setChosen(next);
  };
  // Builds a click handler that waits until the popup has closed before it opens the next view.
  const leaveTo = (open: () => void) => async () => {
    await closePopup();
    open();
  };
  return (
    <StaggeredTutorMessages
      data-test="Course Session Popup"
      quickReplies={[
        ...(onBack
          ? [
              {
                label: translate("Back"),
                icon: ArrowLeftIcon,
                dataTest: "Course Session Popup Back",
                onClick: leaveTo(onBack),
              },
            ]
          : []),
        {
          label: translate("What I missed"),
          icon: UndoIcon,
          dataTest: "Course Session Missed",
          onClick: leaveTo(onMissed),
        },
        {
          label: translate("Change class"),
          icon: BookOpenTextIcon,
          dataTest: "Course Session Change Class",
          onClick: leaveTo(() => pages().open("Next.home", {})),
        },
      ]}
    >
      <div className="flex items-end gap-2">
        <GraduationCapMascot size={36} decorative className="shrink-0" />
        <TutorChatBubble>
          {isCourse(exam) && !exam.getExamDate()
            ? translate("Which of these do you want to be asked about?")
            : translate("Which of these will {{exam}} ask about?", { exam: title })}
        </TutorChatBubble>
      </div>
      <TutorChatBubble wide>
        <ul className="-mx-2 max-h-[40vh] overflow-y-auto">
          {materials.all.map((material) => (
            <CourseSessionMaterialOption
              key={material._id}
              material={material}
              isChosen={chosen.has(material._id)}
              onChoose={() => toggle(material._id)}
            />
          ))}
        </ul>
        <Button
          kind="primary"
          className="mt-3 w-full"
          disabled={chosen.size === 0}
          isLoading={start.isLoading}
          onClick={() => void start.run()}
        >
          {translate("Ask me about it")}
        </Button>
      </TutorChatBubble>
    </StaggeredTutorMessages>
  );
}

function CourseSessionMaterialOption(props: {
  material: ZibObject;
  isChosen: boolean;
  onChoose(): void;
}): ReactElement {
  const { material, isChosen, onChoose } = props;
  // Notes without a source file name get the label "Document", which is translated like the other
  // kinds.
  const kind = material.getLearningSourceFileName() ?? "Document";
  // A recording without a transcript can't be toggled, and a hint under its title tells why.
  const isBlocked = isWithoutWords(material);
  return (
    <li className="flex min-h-9 items-center gap-3 px-2 text-ui">
      <Checkbox
        checked={isChosen}
        disabled={isBlocked}
        onChange={onChoose}
        className="min-w-0 flex-1"
        label={<span className="line-clamp-1">{titleOrUntitled(material)}</span>}
        hint={isBlocked && translate("It has to be transcribed first.")}
      />
      <span className="rounded-full px-2 py-0.5 text-xs zq-clr-background-tertiary zq-clr-content-secondary">
        {translate(kind)}
      </span>
    </li>
  );
}
