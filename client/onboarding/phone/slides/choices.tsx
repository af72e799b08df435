/*
 * Asks the questions whose answers steer the onboarding: the device, the topics, the topic to
 * begin with and the source for a quiz. The slides keep no state of their own; they read
 * selectionState from useOnboardingStep and, after recording a press, write back through
 * updateSelectionState. TopicsSlide builds the ordered list selectedFlows, from which
 * FirstTopicSlide moves one topic to the front before starting its flow. A device button also
 * turns the page, while the cards of TopicsSlide and QuizSourceSlide only record and store.
 */
import type { ReactElement } from "react";
import { translate } from "#client/runtime/translate.ts";
import {
  ComputerIcon,
  IphoneIcon,
  LayersIcon,
  NotesIcon,
  QuizQuestionmarkIcon,
  RecordLectureIcon,
  RenameIcon,
  ScanIcon,
  TextDocumentIcon,
  TwoPersonsIcon,
} from "#client/ui/icons/icons.ts";
import type { Icon } from "#client/ui/icons/make_icon.tsx";
import { useOnboardingStep } from "../onboarding_step.ts";
import type { Hue } from "../pictures/sketch_parts.tsx";
import { CheckboxOptionCard, ImageOptionCard, RadioOptionCard } from "./option_cards.tsx";
import { OnboardingSlideText, OnboardingSlideTitle } from "./slide_parts.tsx";

/**
 * The value is stored as primaryDevice and compared elsewhere: "phone" in the click handler below,
 * "tablet" in StartOnComputerSlide. Renaming one means changing these places too.
 */
const devices = [
  { value: "laptop", icon: ComputerIcon, label: "Laptop", event: "SelectedDevice_Laptop_MobileV2" },
  { value: "phone", icon: IphoneIcon, label: "Phone", event: "SelectedDevice_Phone_MobileV2" },
  { value: "tablet", icon: RenameIcon, label: "Tablet", event: "SelectedDevice_Tablet_MobileV2" },
] as const;

/** Between this page and the next for everybody: the two that lead to a computer. */
const PAGES_FOR_COMPUTERS = 2;

export function DeviceChoiceSlide(): ReactElement {
  const step = useOnboardingStep();
  return (
    <div className="flex flex-col gap-3">
      <OnboardingSlideTitle text="What's your primary studying device?" />
      <div className="mt-5 flex flex-col gap-3">
        {devices.map(({ event, icon: DeviceIcon, label, value }) => (
          <button
            key={value}
            type="button"
            data-test={value}
            className="flex h-[72px] w-full items-center gap-4 rounded-lg border px-5 font-medium text-lg zq-clr-border-strong active:zq-clr-background-secondary"
            onClick={() => {
              step.recordOnboardingButtonClick({ button: value, specificTrackable: event });
              // Stored before the page turns, because StartOnComputerSlide takes the word for the
              // device from it.
              step.updateSelectionState({ primaryDevice: value });
              // A phone passes over the computer pages with a jump of 1 + 2 = 3, while a laptop or
              // tablet goes on to the first of them. The constant has to follow when pages are
              // added or removed in between.
              if (value === "phone") step.jumpOnboardingPages(1 + PAGES_FOR_COMPUTERS);
              else step.advanceOnboardingPage();
            }}
          >
            <DeviceIcon size={30} className="zq-clr-content-accent" />
            {translate(label)}
          </button>
        ))}
      </div>
    </div>
  );
}

/** What a flow is about, by its key. */
const topics = {
  Record: { title: "Record my lectures", description: "And get notes of them", icon: RecordLectureIcon },
  Capture: { title: "Scan my handwriting", description: "Photos become notes", icon: ScanIcon },
  SharedNotes: { title: "Find notes for my courses", description: "From other students", icon: TwoPersonsIcon },
  Pdf: { title: "Learn from PDFs", description: "Slides and e-books too", icon: TextDocumentIcon },
  Quizzes: { title: "Quiz myself", description: "Before others do", icon: QuizQuestionmarkIcon },
  Flashcards: { title: "Practice flashcards", description: "A few minutes a day", icon: LayersIcon },
  Notes: { title: "Take notes", description: "And keep them in order", icon: NotesIcon },
} satisfies Record<string, { title: string; description: string; icon: Icon }>;

/**
 * The keys of topics are also the names of the flows, stored in selectedFlows and handed to
 * startOnboardingFlow, so a new entry widens this type and a renamed key changes the flow that is
 * asked for.
 */
export type Topic = keyof typeof topics;

/** Any number of topics. Their flows follow each other in the order in which they were chosen. */
export function TopicsSlide({ offered }: { offered: readonly Topic[] }): ReactElement {
  const { recordOnboardingButtonClick, selectionState, updateSelectionState } = useOnboardingStep();
  const { selectedFlows } = selectionState;
  return (
    <div className="flex flex-col gap-2.5 [&>p]:mb-2">
      <OnboardingSlideTitle text="What would you like to do?" />
      <OnboardingSlideText>{translate("Choose as many as you like.")}</OnboardingSlideText>
      {offered.map((topic) => {
        const isSelected = selectedFlows.includes(topic);
        // A new array without this topic; the list in selectionState is not modified in place.
        const others = selectedFlows.filter((each) => each !== topic);
        return (
          <CheckboxOptionCard
            key={topic}
            data-test={topic}
            icon={topics[topic].icon}
            title={translate(topics[topic].title)}
            description={translate(topics[topic].description)}
            isSelected={isSelected}
            onPress={() => {
              recordOnboardingButtonClick({ button: topic });
              // A press toggles. From ["Pdf", "Notes"], pressing Quizzes gives ["Pdf", "Notes",
              // "Quizzes"], and pressing Pdf gives ["Notes"]. A topic that is taken out and chosen
              // again therefore goes to the end of the order.
              updateSelectionState({ selectedFlows: isSelected ? others : [...others, topic] });
            }}
          />
        );
      })}
    </div>
  );
}

/** Ends the general flow: whoever has chosen several topics, or none, says with which to begin. */
export function FirstTopicSlide({ offered }: { offered: readonly Topic[] }): ReactElement {
  const { recordOnboardingButtonClick, selectionState, startOnboardingFlow, updateSelectionState } =
    useOnboardingStep();
  const { selectedFlows } = selectionState;
  // Filtering offered, and not selectedFlows, keeps the cards in the order offered: with Record,
  // Pdf and Notes offered and ["Notes", "Pdf"] selected, Pdf is shown above Notes. With nothing
  // selected, the whole offer is shown.
  const shown = selectedFlows.length > 0 ? offered.filter((topic) => selectedFlows.includes(topic)) : offered;
  return (
    <div className="flex flex-col gap-2.5 [&>p]:mb-2">
      <OnboardingSlideTitle text="Where would you like <bold>to begin?</bold>" />
      <OnboardingSlideText>{translate("It only takes a minute.")}</OnboardingSlideText>
      {shown.map((topic) => (
        <RadioOptionCard
          key={topic}
          data-test={topic}
          icon={topics[topic].icon}
          title={translate(topics[topic].title)}
          description={translate(topics[topic].description)}
          isSelected={false}
          onPress={() => {
            recordOnboardingButtonClick({ button: topic });
            // Puts the topic in front and keeps the others in their order: from ["Pdf", "Record",
            // "Notes"], pressing Notes gives ["Notes", "Pdf", "Record"]. Filtering it out first
            // prevents a second entry, and from an empty list only the pressed topic results.
            updateSelectionState({ selectedFlows: [topic, ...selectedFlows.filter((each) => each !== topic)] });
            // Comes last, so that the new order has been handed over before the flow is started.
            startOnboardingFlow(topic);
          }}
        />
      ))}
    </div>
  );
}

/**
 * The key is what gets stored as selectedGenQuizzesSubflow, and "scan" is also named below as the
 * source marked at first.
 */
const quizSources: readonly { key: string; title: string; description: string; icon: Icon; hue: Hue }[] = [
  { key: "scan", title: "A photo", description: "Of notes or of a book", icon: ScanIcon, hue: "orange" },
  { key: "pdf", title: "A PDF", description: "Or slides of a lecture", icon: TextDocumentIcon, hue: "red" },
  { key: "recording", title: "A recording", description: "Of what was said", icon: RecordLectureIcon, hue: "purple" },
  { key: "notes", title: "My own notes", description: "A document or a folder", icon: NotesIcon, hue: "blue" },
];

/**
 * Until a source is stored, "scan" is marked as selected, but that is display only:
 * selectedGenQuizzesSubflow stays unset until a card is pressed. One source is held at a time, so
 * a press replaces the one before.
 */
export function QuizSourceSlide(): ReactElement {
  const { recordOnboardingButtonClick, selectionState, updateSelectionState } = useOnboardingStep();
  return (
    <div className="flex flex-col gap-2.5 [&>p]:mb-2">
      <OnboardingSlideTitle text="What shall we <bold>make a quiz of?</bold>" />
      <OnboardingSlideText>{translate("You can use all of them later.")}</OnboardingSlideText>
      {quizSources.map(({ description, hue, icon, key, title }) => (
        <ImageOptionCard
          key={key}
          data-test={key}
          hue={hue}
          icon={icon}
          title={translate(title)}
          description={translate(description)}
          isSelected={(selectionState.selectedGenQuizzesSubflow ?? "scan") === key}
          onPress={() => {
            recordOnboardingButtonClick({ button: key });
            updateSelectionState({ selectedGenQuizzesSubflow: key });
          }}
        />
      ))}
    </div>
  );
}
