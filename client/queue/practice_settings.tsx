/*
 * Builds the groups of rows that make up the practice settings. Most rows are plain data that
 * names a setting and its limits, and the code that renders them lives elsewhere. Some conditions
 * are functions, to be asked again later, while others are settled when the list is built. The
 * switch for flashcards stands in a group of its own, and the remaining groups are shown only
 * while it is on.
 */
import { goalSettings } from "#client/cards/goals/goal_settings.ts";
import { setShowFourGradingButtons, shouldShowFourGradeButtons } from "#client/cards/grading_buttons.ts";
import { getInterfaceLocale, translate } from "#client/runtime/translate.ts";
import { AiFeature, enableAIFeatures } from "#client/settings/ai_features.ts";
import { coreUserSettings, getActiveDailyTargetMode } from "#client/settings/core_user_settings.ts";
import { editingSettings } from "#client/settings/editing_settings.ts";
import { settingsTable } from "#client/settings/settings_table.ts";
import { box, choice, type SettingsGroup } from "#client/ui/registries/settings_rows.ts";
import { isBeautifulQueueDisplayMode } from "./display_mode.ts";
import { DailyGoalScope, DailyTargetModes } from "./goal/daily_goal_choices.tsx";
import { queueSettings } from "./queue_settings.ts";

/**
 * Passed on as a function and not as a value, so that the groups can appear and vanish with the
 * switch without the list being built again.
 */
const usesCards = () => editingSettings.enableFlashcardFeatures.get();

/**
 * A function and not a constant, because translate, getInterfaceLocale and the check for AI
 * grading are evaluated while the list is built. A change of language or of that feature reaches
 * the rows with the next call.
 */
export function practiceSettings(): SettingsGroup[] {
  // New and overdue cards offer the same four places, so one list serves both choices. The values
  // are what gets stored; a changed value would no longer match what users have saved, whereas a
  // label can change freely.
  const places = [
    { value: "mix", label: translate("Mixed in") },
    { value: "first", label: translate("First") },
    { value: "last", label: translate("Last") },
    { value: "excluded", label: translate("Not at all") },
  ];
  // Rows of kind "view" bring their own component and name no setting, so alsoResets has to list
  // what belongs to them. The lower limits differ on purpose of meaning: new and overdue cards may
  // be 0 a day, which allows none, while the daily maximum and the threshold for struggling start
  // at 1. Learning ahead ends at 1440 minutes, which is 24 hours.
  const ofCards: SettingsGroup[] = [
    {
      key: "dailyGoal",
      title: translate("Daily Goal"),
      options: [
        {
          kind: "view",
          title: translate("Include cards from"),
          keywords: translate("daily goal decks exams studying all"),
          View: DailyGoalScope,
          isWide: true,
          alsoResets: [coreUserSettings.includeAllCardsInDailyGoal],
        },
        {
          kind: "view",
          title: translate("Cards of a day"),
          keywords: translate("daily goal target even days week all due limit cap maximum"),
          View: DailyTargetModes,
          isWide: true,
          alsoResets: [coreUserSettings.activeDailyTargetMode],
        },
        {
          kind: "number",
          title: translate("Cards a day"),
          description: translate("The most that a day asks of you."),
          keywords: translate("daily goal target limit cap maximum"),
          // The number matters to the mode with a global cap alone, so the row follows the mode
          // chosen in the row above. Hiding it leaves the stored maximum untouched.
          isShown: () => getActiveDailyTargetMode() === "include_in_global_cap",
          setting: coreUserSettings.maxDailyTarget,
          min: 1,
          max: 9999,
        },
        choice({
          title: translate("A day counts for the streak after"),
          description: translate("Less than the goal keeps it going on busy days."),
          keywords: translate("streak goal chain fire"),
          setting: coreUserSettings.streakGoalMode,
          values: [
            { value: "fixed_ten", label: translate("10 cards") },
            { value: "entire_daily_goal", label: translate("The whole goal") },
          ],
        }),
        {
          kind: "switch",
          title: translate("Count on the app icon"),
          description: translate("Shows how many cards are due."),
          keywords: translate("badge number dock taskbar"),
          setting: settingsTable.enableDueCardsBadge,
        },
      ],
    },
    {
      key: "newCards",
      title: translate("New and overdue cards"),
      shortTitle: translate("New cards"),
      options: [
        {
          kind: "number",
          title: translate("New cards a day"),
          description: translate(
            "Cards that you meet for the first time. After that you are asked whether you want more.",
          ),
          keywords: translate("limit maximum learn"),
          setting: coreUserSettings.newCardsPerDay,
          min: 0,
          max: 9999,
        },
        choice({
          title: translate("New cards come"),
          description: translate("Among those that you know already."),
          setting: coreUserSettings.newCardsMode,
          values: places,
        }),
        {
          kind: "number",
          title: translate("Overdue cards a day"),
          description: translate("After that you are asked whether you want more."),
          keywords: translate("limit maximum stale late waiting"),
          setting: coreUserSettings.staleCardsPerDay,
          min: 0,
          max: 9999,
        },
        choice({
          title: translate("Overdue cards come"),
          description: translate("Those that have waited long past their day."),
          keywords: translate("stale late waiting"),
          setting: coreUserSettings.staleCardsMode,
          values: places,
        }),
      ],
    },
    {
      key: "order",
      title: translate("Order"),
      options: [
        {
          kind: "boxes",
          title: translate("Keep cards together that"),
          keywords: translate("cluster group topic sort random shuffle"),
          options: [
            box(translate("refer to the same note"), queueSettings.clusterReferences),
            box(translate("have the same tag"), queueSettings.clusterTypeParents),
            box(translate("stand in the same document"), queueSettings.clusterDocuments),
          ],
        },
        {
          kind: "boxes",
          title: translate("Show first"),
          keywords: translate("dependencies references first"),
          options: [box(translate("what a card refers to"), queueSettings.injectDependenciesFirstInQueue)],
        },
      ],
    },
    {
      key: "answering",
      title: translate("Answering"),
      options: [
        {
          kind: "switch",
          title: translate("Four grading buttons"),
          description: translate("Without them there are two: forgotten and known."),
          keywords: translate("grades again hard good easy"),
          // What the switch shows is computed, not read from one setting, and it depends on the
          // display mode: the queue counts as compact whenever the beautiful mode is off. Writing
          // goes through setShowFourGradingButtons for the same reason. Since there is no single
          // setting behind the row, alsoResets names the two that a reset has to cover.
          valueReactive: () =>
            shouldShowFourGradeButtons({ isCompactQueue: !isBeautifulQueueDisplayMode(), subQueueAllMode: false }),
          onChange: setShowFourGradingButtons,
          alsoResets: [goalSettings.showFourButtons, goalSettings.onlyTwoFlashcardButtons],
        },
        {
          kind: "switch",
          title: translate("Type my answers"),
          description: translate("Every card then has a field for the answer."),
          keywords: translate("write spelling input"),
          setting: queueSettings.queueTypeAnswer,
        },
        choice({
          title: translate("Typed answers may differ"),
          description: translate("What still counts as right."),
          keywords: translate("typos spelling exact fuzzy ai grade grading meaning own words synonyms"),
          setting: queueSettings.typeInAnswerFuzziness,
          values: [
            { value: "none", label: translate("Not at all") },
            { value: "fuzzy_match", label: translate("By small slips") },
            ...(enableAIFeatures(AiFeature.FlashcardGrading)
              ? [{ value: "ai" as const, label: translate("In wording, if they mean the same") }]
              : []),
          ],
        }),
        {
          ...choice({
            title: translate("Offer insights"),
            description: translate("What an AI has to say about a card that you have answered."),
            keywords: translate("explanation why context"),
            setting: queueSettings.enableFlashcardInsightsInQueue,
            values: [
              { value: "disableForAll", label: translate("Never") },
              { value: "enable", label: translate("For cards that you know") },
              { value: "enableForForgottenCards", label: translate("For all cards") },
            ],
          }),
          // The row is spread from choice to add a condition to it. Being a function, it can be
          // asked anew each time, unlike the "ai" value for typed answers above: that one is put
          // into its list or left out when practiceSettings runs, and stays so until the next run.
          isShown: () => enableAIFeatures(AiFeature.FlashcardInsightsCore),
        },
      ],
    },
    {
      key: "time",
      title: translate("Time"),
      options: [
        choice({
          title: translate("A day begins at"),
          description: translate("What you learn past midnight counts for the day before."),
          keywords: translate("next day hour midnight night"),
          setting: coreUserSettings.nextDayStartsAt,
          values: Array.from({ length: 24 }, (_, hour) => ({ value: hour, label: timeOfHour(hour) })),
        }),
        {
          kind: "number",
          title: translate("Learn ahead"),
          description: translate("Minutes by which a card may come early, when nothing else is due."),
          keywords: translate("early wait limit"),
          setting: coreUserSettings.learnAheadLimit,
          min: 0,
          max: 1440,
        },
      ],
    },
    {
      key: "struggling",
      title: translate("Struggling cards"),
      options: [
        {
          kind: "number",
          title: translate("A card struggles after"),
          description: translate("Times that you forgot it. You are then offered help with it."),
          keywords: translate("leech hard difficult threshold forgotten"),
          setting: coreUserSettings.leechThreshold,
          min: 1,
          max: 99,
        },
      ],
    },
  ];
  // The switch for flashcards must stay outside the groups that usesCards hides. Were it among
  // them, turning flashcards off would also hide the way to turn them on again. Note that the
  // spread sets isShown last, so a condition that a group in ofCards brought along would be
  // replaced; conditions of single rows are not affected.
  return [
    {
      key: "flashcards",
      options: [
        {
          kind: "switch",
          title: translate("Flashcards"),
          description: translate("Make cards of your notes and practice them."),
          keywords: translate("disable spaced repetition"),
          setting: editingSettings.enableFlashcardFeatures,
        },
      ],
    },
    ...ofCards.map((group) => ({ ...group, isShown: usesCards })),
  ];
}

/**
 * Labels the 24 choices for the start of a day, with hours from 0 to 23. The stored value is the
 * bare hour; the text is for display.
 */
function timeOfHour(hour: number): string {
  // The interface's locale decides between a clock of 12 and of 24 hours: 13 becomes something
  // like 1:00 PM in American English and 13:00 in German.
  const format = new Intl.DateTimeFormat(getInterfaceLocale(), { hour: "numeric", minute: "2-digit" });
  // The date is arbitrary, as the format prints just hour and minute. It is built in local time
  // and formatted in local time, so the hour comes out as it went in; a date in UTC would be
  // shifted by the zone's offset.
  return format.format(new Date(2024, 0, 1, hour));
}
