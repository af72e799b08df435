/*
 * Shows a popup in which the tutor asks how to study a course. The outer component gathers the
 * deadlines of the course and turns them into study options, and the inner one draws these and
 * reports the choice. Whatever is chosen, the popup closes before the next thing opens. A lesson
 * that was already begun gets a card of its own above the list of the others.
 */
import type { ReactElement } from "react";
import { pages } from "#client/model/decks/needs.ts";
import { titleOrUntitled } from "#client/model/zib/title_or_untitled.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { trackClick } from "#client/settings/usage/click_counts.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { StaggeredTutorMessages, TutorChatBubble, TutorChatSuggestionCard } from "#client/ui/display/tutor_chat.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { useToday } from "#client/ui/hooks/use_today.ts";
import { GraduationCapMascot } from "#client/ui/mascot/graduation_cap_mascot.tsx";
import { closePopup, setPopupContent } from "#client/ui/popups/popup_hosts.ts";
import { nameOfOption, type StudyOption, useStudyOptions } from "../home/study_options.ts";
import { courseItemsOf } from "../record/course_items.ts";

/** The tutor asks how to study this course. */
export function openCourseSessionPopup(course: ZibObject): void {
  const title = titleOrUntitled(course);
  // The title serves twice: as the heading of the popup, and as the course name that the deadlines
  // carry.
  setPopupContent(<CourseSession course={course} title={title} />, { title, size: "sm" });
}

function CourseSession({ course, title }: { course: ZibObject; title: string }): ReactElement {
  const today = useToday();
  // The items of a course are read without a reference to it, so each deadline gets the course and
  // its title added here. Being reactive, the list follows changes to the course while the popup
  // is open.
  const deadlines = useReactive(
    () => courseItemsOf(course).deadlines.map((each) => ({ ...each, course, courseName: title })),
    [course, title],
    "CourseSession",
  );
  // Going back opens this popup anew for the same course, so it keeps no state from before.
  const options = useStudyOptions({ course, deadlines, today, onBack: () => openCourseSessionPopup(course) });
  // Shared by the options and the change of class, so that both leave in the same order.
  const leaveTo = async (open: () => void) => {
    // Awaited because an option may show a popup of its own. Opened earlier, it could be taken
    // away by this closing.
    await closePopup();
    open();
  };
  return (
    <CourseSessionPopupHome
      line={translate("What do you want to study?")}
      options={options}
      onChooseOption={({ open }) => leaveTo(open)}
      onChangeClass={() => void leaveTo(() => pages().open("Next.home", {}))}
    />
  );
}

interface CourseSessionPopupHomeProps {
  line: string;
  /**
   * Their kinds serve as React keys in the list, so no two of the listed options may share one.
   */
  options: readonly StudyOption[];
  /**
   * The promise settles once the popup has closed and the option's open was called. The card hands
   * it on to its start button, while the list drops it.
   */
  onChooseOption(option: StudyOption): Promise<void>;
  onChangeClass(): void;
}

/** What was begun stands out. */
function CourseSessionPopupHome(props: CourseSessionPopupHomeProps): ReactElement {
  const { line, onChangeClass, onChooseOption, options } = props;
  // The first option of the kind "learn", if there is one. The list below leaves out this very
  // object, not its kind, so a second one of that kind would still be listed.
  const begun = options.find(({ kind }) => kind === "learn");
  // With a begun lesson the heading of the list reads "Or do something else". Without one there is
  // no card, and the list with all options starts under "Get started".
  return (
    <StaggeredTutorMessages data-test="Course Session Popup">
      <div className="flex items-end gap-2">
        <GraduationCapMascot size={36} decorative className="shrink-0" />
        <TutorChatBubble>{line}</TutorChatBubble>
      </div>
      {begun && (
        <TutorChatSuggestionCard
          thumbnail={<begun.icon size={20} className="shrink-0 zq-clr-content-secondary" />}
          detail={translate("The lesson that you began")}
          title={begun.title}
          buttonLabel={translate("Continue")}
          startDataTest="Course Session Option learn"
          onStart={() => onChooseOption(begun)}
        />
      )}
      <section>
        <h3 className="mt-2 mb-1 text-sm zq-clr-content-secondary">
          {begun ? translate("Or do something else") : translate("Get started")}
        </h3>
        <ul className="-mx-2">
          {options
            .filter((option) => option !== begun)
            .map((option) => (
              <li key={option.kind}>
                <button
                  type="button"
                  className="flex min-h-11 w-full items-center gap-3 rounded-md px-2 py-1.5 text-start hover:zq-clr-background-secondary"
                  data-test={`Course Session Option ${option.kind}`}
                  onClick={trackClick(
                    "session",
                    "CourseSessionPopupHome",
                    `Course Session Option ${option.kind}`,
                    () => void onChooseOption(option),
                  )}
                >
                  <option.icon size={18} className="shrink-0 zq-clr-content-secondary" />
                  <span className="min-w-0">
                    <span className="block font-medium text-ui">{nameOfOption(option)}</span>
                    <span className="block truncate text-sm zq-clr-content-secondary">{option.title}</span>
                  </span>
                </button>
              </li>
            ))}
        </ul>
      </section>
      <Button
        kind="quiet"
        size="small"
        isInLine
        className="self-start"
        onClick={trackClick("session", "CourseSessionPopupHome", "Course Session Change Class", onChangeClass)}
      >
        {translate("Change class")}
      </Button>
    </StaggeredTutorMessages>
  );
}
