/*
 * Renders the form on which a user sets how cards are made, and boils the same options down to one
 * line of text. The form holds no state of its own: values come from `options` or from reactive
 * reads, and each change goes straight to a store without being awaited. Most changes pass through
 * `changeCardOptions` as a patch with a single field, while language and model have setters of
 * their own. `genMode` decides which half of the form appears, which feature the model is chosen
 * for and what the summary says.
 */
import type { ReactElement } from "react";
import { AiLanguages } from "#client/ai_calls/calls/ai_languages.ts";
import { FOLLOW_INPUT_LANGUAGE, getAiGenerationLanguage } from "#client/ai_calls/calls/language_spec.ts";
import {
  getAiModelLabel,
  getModelChoicesForFeature,
  setSelectedAiModelForFeature,
} from "#client/ai_calls/models/model_choice.ts";
import { translate } from "#client/runtime/translate.ts";
import { isMagicCopyPasteEnabled } from "#client/settings/ai_features.ts";
import { NOT_FOR_UNDO } from "#client/settings/setting_definition.ts";
import { UserDataStore } from "#client/settings/user_data_store.ts";
import { Checkbox } from "#client/ui/controls/checkbox.tsx";
import { languageOptions } from "#client/ui/controls/language_options.ts";
import { NumberField } from "#client/ui/controls/number_field.tsx";
import { SearchableSelect } from "#client/ui/controls/searchable_select.tsx";
import { SegmentedControl } from "#client/ui/controls/segmented_control.tsx";
import { Select } from "#client/ui/controls/select.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { iconOfModel } from "../model_looks.tsx";
import {
  type CardOptions,
  cardKinds,
  changeCardOptions,
  featureOf,
  levelsOfDetail,
  mayMakeQuiz,
} from "./card_options.ts";

/** How the cards are to be. Each choice is kept at once, for this text and the next. */
export function CardSettings({ options, isPdf }: { options: CardOptions; isPdf: boolean }): ReactElement {
  // The language is no part of `options`, so it is read here reactively. Without a chosen language
  // the fallback selects the first entry of the list, "That of the text", and picking that entry
  // stores the same constant.
  const language = useReactive(() => getAiGenerationLanguage() ?? FOLLOW_INPUT_LANGUAGE, [], "languageOfCards");
  // The switch between the two modes needs both conditions. Where it is hidden, `options.genMode`
  // still decides about the fields below, so a mode of "quiz" keeps showing the number field.
  const hasBoth = useReactive(() => mayMakeQuiz() && isMagicCopyPasteEnabled(), [], "mayMakeQuizOrCards");
  const isQuiz = options.genMode === "quiz";
  // Models are listed and stored per feature, so a change of `genMode` also changes which feature
  // the model field below reads its choices for and writes to.
  const feature = featureOf(options.genMode);
  // A quiz is sized by a count from 1 to 50, flashcards by a level of detail. Hiding a checkbox
  // doesn't reset its option: `mergeWithExistingCDFAndPutInPortal` keeps its value while both
  // concept kinds are off. The textarea takes `defaultValue`, so it keeps what is typed while each
  // keystroke is stored, and a later change of `customInstructions` from elsewhere doesn't replace
  // its text.
  return (
    <div className="flex max-w-[520px] flex-col gap-6 text-ui">
      {hasBoth && (
        <SegmentedControl
          theme="pill"
          aria-label={translate("What to make")}
          segments={[
            { value: "flashcards" as const, label: translate("Flashcards") },
            { value: "quiz" as const, label: translate("Multiple choice") },
          ]}
          value={options.genMode}
          onSelect={(genMode) => void changeCardOptions({ genMode })}
        />
      )}
      {isQuiz ? (
        <Setting name={translate("How many")}>
          <NumberField
            aria-label={translate("How many")}
            min={1}
            max={50}
            value={options.numberOfCardsToGenerateForQuiz}
            onChange={(count) => void changeCardOptions({ numberOfCardsToGenerateForQuiz: count })}
          />
        </Setting>
      ) : (
        <>
          <Setting name={translate("How many")}>
            <SegmentedControl
              theme="pill"
              segments={levelsOfDetail()}
              value={options.levelOfDetail}
              onSelect={(levelOfDetail) => void changeCardOptions({ levelOfDetail })}
            />
          </Setting>
          <CardKinds options={options} />
          {(options.enableConcept || options.enableDescriptor) && (
            <Checkbox
              label={translate("Add to concepts that I have")}
              hint={translate("They stay where they are, and a portal shows them here")}
              checked={options.mergeWithExistingCDFAndPutInPortal}
              onChange={(isOn) => void changeCardOptions({ mergeWithExistingCDFAndPutInPortal: isOn })}
            />
          )}
          {isPdf && (
            <Checkbox
              label={translate("Mark the sentences in the PDF")}
              hint={translate("A pin on each card leads to the words that it was made of")}
              checked={options.includeCitations}
              onChange={(isOn) => void changeCardOptions({ includeCitations: isOn })}
            />
          )}
        </>
      )}
      <Setting name={translate("Language")}>
        <SearchableSelect
          aria-label={translate("Language")}
          searchPlaceholder={translate("Search for a language...")}
          options={[
            { value: FOLLOW_INPUT_LANGUAGE, label: translate("That of the text") },
            ...languageOptions(AiLanguages),
          ]}
          value={language}
          onChange={(chosen) => void UserDataStore.overrideAiGenerationLanguage.set(chosen, NOT_FOR_UNDO)}
        />
      </Setting>
      <Setting name={translate("Model")}>
        <Select
          aria-label={translate("Model")}
          options={getModelChoicesForFeature(feature).map(({ value }) => ({
            value,
            label: getAiModelLabel(value),
            artwork: iconOfModel(value),
          }))}
          value={options.model}
          onChange={(model) => void setSelectedAiModelForFeature(feature, model, NOT_FOR_UNDO)}
        />
      </Setting>
      <Setting name={translate("Anything else?")}>
        <textarea
          aria-label={translate("Anything else?")}
          rows={3}
          defaultValue={options.customInstructions}
          placeholder={translate("Only dates, for example")}
          className="w-full resize-none rounded-sm border px-2.5 py-2 outline-none zq-clr-border-strong zq-clr-background-primary focus:zq-clr-border-accent"
          onChange={({ target }) => void changeCardOptions({ customInstructions: target.value })}
        />
      </Setting>
    </div>
  );
}

/**
 * Each `kind` is both the key that is read from `options` and the key of the patch, so whatever
 * `cardKinds` lists has to be the name of a boolean option.
 */
function CardKinds({ options }: { options: CardOptions }): ReactElement {
  return (
    <Setting name={translate("Kinds of cards")}>
      <div className="flex flex-col items-start gap-2.5">
        {cardKinds().map(({ kind, label, hint }) => (
          <Checkbox
            key={kind}
            label={label}
            hint={hint}
            checked={options[kind]}
            onChange={(isOn) => void changeCardOptions({ [kind]: isOn })}
          />
        ))}
      </div>
    </Setting>
  );
}

/**
 * The name is a plain `div` that is tied to no control. That is why the number field, the selects
 * and the textarea repeat the same words as their `aria-label`.
 */
function Setting({ name, children }: { name: string; children: ReactElement }): ReactElement {
  return (
    <div className="flex flex-col items-start gap-2">
      <div className="font-medium">{name}</div>
      {children}
    </div>
  );
}

/** In one line, for who looks at the cards. */
export function summaryOf(options: CardOptions): string {
  // Level and kinds have no say in a quiz, so its count alone is told: 10 gives "10 questions with
  // a choice" in English.
  if (options.genMode === "quiz") {
    return translate("{{count, number}} questions with a choice", { count: options.numberOfCardsToGenerateForQuiz });
  }
  // The `!` relies on the stored level being one of `levelsOfDetail()`. With any other value,
  // reading `label` would throw.
  const level = levelsOfDetail().find(({ value }) => value === options.levelOfDetail)!.label;
  const kinds = cardKinds().filter(({ kind }) => options[kind]);
  // Kinds are named only when some are off, in the order of `cardKinds()`. With all of them on,
  // the level stands alone, and so it does with none on, as there is no label to add.
  return [level, ...(kinds.length === cardKinds().length ? [] : kinds.map(({ label }) => label))].join(" · ");
}
