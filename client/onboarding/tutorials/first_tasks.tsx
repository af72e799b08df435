/*
 * Shows a checklist of first things to do, each with a short instruction that unfolds. The tasks
 * are built anew with their current texts and typed signs, then each is marked done if one of its
 * events has been recorded as completed. Nothing is ticked by hand, and no progress is stored
 * here: the list merely reflects the usage record.
 */
import type { ReactElement } from "react";
import { getTypedSigns } from "#client/editor/line/input/typed_signs.ts";
import { translate } from "#client/runtime/translate.ts";
import { isTaskCompleted } from "#client/settings/usage/record_usage.ts";
import { Trackables } from "#client/settings/usage/trackables.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { CheckCircleActiveIcon, CircleIcon } from "#client/ui/icons/icons.ts";

interface Task {
  /**
   * Serves as the key of the list item. What counts as done hangs on the events, not on this.
   */
  id: string;
  name: string;
  /** How it is done. */
  way: string;
  /** Any of these uses counts. */
  events: readonly string[];
}

/**
 * A function rather than a constant, so that translations and signs are those of the moment it is
 * called.
 */
function onboardingTasks(): Task[] {
  const signs = getTypedSigns();
  // The instructions name the signs in force for a command instead of spelling them out. If a
  // command has no entry the sentence still appears, with nothing in that place.
  const signsOf = (commandId: string) => signs.find((each) => each.commandId === commandId)?.signs ?? "";
  // The order here is the order on the page. Where several events are given one is enough: a
  // picture counts whether it was pasted, inserted or dragged in. An event name that is not
  // recorded anywhere would leave its task open, and with it the whole list.
  return [
    {
      id: "createFlashcard",
      name: translate("Make a flashcard"),
      way: translate("Type >> between a question and its answer."),
      events: [Trackables.FlashcardsDelimiter, Trackables.createCard],
    },
    {
      id: "createBasicList",
      name: translate("Ask for a list"),
      way: translate("Type >> behind a question, press Enter, and write one answer in each line."),
      events: [Trackables.createMultiLineCard, Trackables.setIsListItem],
    },
    {
      id: "createCloze",
      name: translate("Leave a gap in a sentence"),
      way: translate("Select the word that is to be asked for, and type {{signs}}.", { signs: signsOf("cloze") }),
      events: [Trackables.createCloze],
    },
    {
      id: "linkIdeas",
      name: translate("Link two ideas"),
      way: translate("Type {{signs}} and the name of another note.", { signs: signsOf("reference") }),
      events: ["createReference"],
    },
    {
      id: "createConceptDescriptor",
      name: translate("Describe a concept"),
      way: translate("Below a concept, type what you say of it, then ;; and how it is."),
      events: [Trackables.changeDescriptorZibValue],
    },
    {
      id: "createImageOcclusionCard",
      name: translate("Cover parts of a picture"),
      way: translate("Click a picture in your notes, and draw over what is to be asked for."),
      events: [Trackables.OpenDrawingEditor],
    },
    {
      id: "highlightPDF",
      name: translate("Highlight a sentence in a PDF"),
      way: translate("Drop a PDF on this window, open it, and select some words."),
      events: ["highlightPDF"],
    },
    {
      id: "addingMedia",
      name: translate("Add a picture"),
      way: translate("Paste it into a line, or drop it there."),
      events: ["pasteImage", "insertImage", "dragImageIntoEditor"],
    },
  ];
}

/** What somebody new does once to know the program. The list goes when all of it is done. */
export function FirstTasks(): ReactElement | null {
  // Tasks and completion are both read inside the reactive function, so one result holds them
  // together. Note that some() also passes the index and the array to isTaskCompleted, which
  // matters if that function ever takes a second parameter.
  const tasks = useReactive(
    () => onboardingTasks().map((task) => ({ ...task, isDone: task.events.some(isTaskCompleted) })),
    [],
    "FirstTasks",
  );
  // As long as one task is open the finished ones stay too, ticked and in a paler colour.
  if (tasks.every(({ isDone }) => isDone)) return null;
  // Each task is a details element, so the browser itself opens and closes the instruction and no
  // state is needed for it.
  return (
    <section>
      <h2 className="font-semibold text-lg">{translate("Your first steps")}</h2>
      <ul className="mt-2">
        {tasks.map(({ id, isDone, name, way }) => (
          <li key={id}>
            <details className="group">
              <summary className="flex min-h-9 cursor-pointer list-none items-center gap-3 text-base">
                {isDone ? (
                  <CheckCircleActiveIcon
                    size={18}
                    className="shrink-0 text-(--success)"
                    aria-label={translate("Done")}
                  />
                ) : (
                  <CircleIcon size={18} className="shrink-0 zq-clr-content-tertiary" />
                )}
                <span className={isDone ? "zq-clr-content-tertiary" : ""}>{name}</span>
              </summary>
              <p className="mb-2 ps-[30px] text-ui zq-clr-content-secondary">{way}</p>
            </details>
          </li>
        ))}
      </ul>
    </section>
  );
}
