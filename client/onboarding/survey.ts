/*
 * Defines the survey: its questions with their texts and options, where answers are stored, and
 * how persona and goal follow from them. Storing and deriving are separate paths:
 * storeSurveyAnswer writes a synced setting, while withAnswer computes the next state in memory
 * and stores nothing, so a caller that needs both calls both. The answer codes tie the parts
 * together. A code changed in the options must also change in the rules for goal and persona, or
 * it falls through to their defaults.
 */
import { translate } from "#client/runtime/translate.ts";
import { createSetting, NOT_FOR_UNDO } from "#client/settings/setting_definition.ts";
import { UserDataStore } from "#client/settings/user_data_store.ts";
import { SettingSyncType } from "#client/storage/documents/settings_stores.ts";
import { pageAssetUrl } from "#client/ui/illustrations/emoji_assets.ts";
import { localStorageIfAny } from "#libs/shared/local_storage.ts";
import { toServedAddress } from "#libs/shared/page_bridge.ts";

/*
 * What a new user is asked, whichever way leads them through the first steps. Each answer is stored as soon as it is given:
 * nothing is lost when somebody leaves in the middle.
 */

export type SurveyQuestion = "achievement" | "identity" | "referral";
/** What somebody learns for. */
export type Goal = "class" | "exam" | "personal";
export type Persona = "student" | "teacher" | "professional" | "other";

/**
 * Null means that nothing has been stored yet.
 */
const setting = (key: string) =>
  createSetting<string | null>({ key, syncType: SettingSyncType.Sync, defaultValue: null });

/**
 * The keys are what stored answers are found by, so renaming one would cut off the answers people
 * have already given. The Record type demands a setting for each question.
 */
const settings: Record<SurveyQuestion, ReturnType<typeof setting>> = {
  achievement: setting("jan2026Exp3MainGoal"),
  identity: setting("onboardingV2UserType"),
  referral: setting("onboardingV2Source"),
};

/** Where somebody has left the survey for another way into the program. "quotes" begins the one about notes. */
export const onboardingDec2025SkippedAtPage = setting("onboardingDec2025SkippedAtPage");

/** This answer ends the survey: who wants to write is shown how to. */
export const ONLY_NOTES = "note_taking_workspace";

export const storeSurveyAnswer = (question: SurveyQuestion, answer: string): Promise<void> =>
  settings[question].set(answer, NOT_FOR_UNDO);

export const storeLearnerName = (name: string): Promise<void> =>
  UserDataStore.realUserNameForAi.set(name, NOT_FOR_UNDO);

const onboardingDec2025PageKey = "onboarding_dec_2025_experiment_1_page";
const onboardingDec2025StateKey = "onboarding_dec_2025_experiment_1_state";

/** From now on the first steps are those about notes. */
export async function chooseOnlyNotes(): Promise<void> {
  // The answer is stored before the switch to the other first steps, so it is in place when they
  // are marked to begin.
  await storeSurveyAnswer("achievement", ONLY_NOTES);
  // Where there is no local storage these two steps fall away, and the settings are written all
  // the same.
  localStorageIfAny()?.setItem(onboardingDec2025StateKey, JSON.stringify({ mainGoal: ONLY_NOTES }));
  // A page remembered from before would not fit the state just written.
  localStorageIfAny()?.removeItem(onboardingDec2025PageKey);
  await onboardingDec2025SkippedAtPage.set("quotes", NOT_FOR_UNDO);
}

/**
 * Any other code counts as "personal", among them "learn_for_myself" and ONLY_NOTES.
 */
const goalOfAchievement = (answer: string): Goal =>
  answer === "organized_higher_grades" ? "class" : answer === "specific_exam" ? "exam" : "personal";

/**
 * Codes that are not listed, such as "other", become the persona "other" in withAnswer.
 */
const personas: Readonly<Record<string, Persona>> = {
  high_school_student: "student",
  college_university_student: "student",
  med_student: "student",
  graduate_student: "student",
  teacher: "teacher",
  professional: "professional",
};

export interface SurveyAnswers {
  answers: Partial<Record<SurveyQuestion, string>>;
  /**
   * Missing until the question of identity is answered, whereas a goal is there from the start.
   */
  persona?: Persona;
  goal: Goal;
}

/** Other people have other goals: what was said of those before falls away. */
export function withAnswer(before: SurveyAnswers, question: SurveyQuestion, answer: string): SurveyAnswers {
  const { goal, persona } = before;
  // A copy, so that the delete further down leaves the state before untouched.
  const answers = { ...before.answers, [question]: answer };
  // The achievement alone settles the goal, and says nothing about the persona.
  if (question === "achievement") return { answers, persona, goal: goalOfAchievement(answer) };
  const other = question === "identity" ? (personas[answer] ?? "other") : persona;
  // A referral ends here, and so does a change within one persona, as from "med_student" to
  // "graduate_student".
  if (other === persona) return { answers, persona, goal };
  // Reached when the persona changes, which includes the very first answer about identity: from
  // undefined to "student", say.
  delete answers.achievement;
  // A goal to go on with until the achievement is asked for again: "class" for students,
  // "personal" for the rest.
  return { answers, persona: other, goal: other === "student" ? "class" : "personal" };
}

export interface SurveyOption {
  answer: string;
  label: string;
  hint?: string;
  /** An address. */
  picture?: string;
}

/**
 * Takes a path below the folder, without the ending, such as "goals/brain".
 */
const onboardingIllustrationUrl = (name: string): string =>
  toServedAddress(pageAssetUrl(`/offline_assets/svg/onboarding/v2/${name}.svg`));

export interface SurveyQuestionText {
  title: string;
  subtitle?: string;
  options: readonly SurveyOption[];
}

/**
 * Translates at each call, so the texts are not fixed when the module loads.
 */
export function textOfQuestion(question: SurveyQuestion): SurveyQuestionText {
  switch (question) {
    case "achievement":
      return {
        title: translate("What would you like to achieve?"),
        options: [
          {
            answer: "organized_higher_grades",
            picture: onboardingIllustrationUrl("goals/higher_grades"),
            label: translate("Better grades"),
            hint: translate("Keep up with your classes, and remember them"),
          },
          {
            answer: "specific_exam",
            picture: onboardingIllustrationUrl("goals/efficient"),
            label: translate("Pass an exam"),
            hint: translate("Be ready for it on the day"),
          },
          {
            answer: ONLY_NOTES,
            picture: onboardingIllustrationUrl("goals/notes"),
            label: translate("A place for my notes"),
            hint: translate("Write and find things again, nothing else for now"),
          },
          {
            answer: "learn_for_myself",
            picture: onboardingIllustrationUrl("goals/brain"),
            label: translate("Learn something for myself"),
            hint: translate("Without a class or an exam"),
          },
        ],
      };
    // The options first hold short picture names, which the map at the end turns into addresses:
    // "teacher" becomes the illustration "user_types/teacher".
    case "identity":
      return {
        title: translate("What do you do?"),
        options: [
          { answer: "high_school_student", label: translate("High School Student"), picture: "high_school" },
          { answer: "college_university_student", label: translate("College/University Student"), picture: "college" },
          { answer: "med_student", label: translate("Med Student"), picture: "med_student" },
          { answer: "graduate_student", label: translate("Graduate Student"), picture: "graduate" },
          { answer: "teacher", label: translate("Teacher"), picture: "teacher" },
          { answer: "professional", label: translate("Professional"), picture: "professional" },
          { answer: "other", label: translate("Other"), picture: "other" },
        ].map((option) => ({ ...option, picture: onboardingIllustrationUrl(`user_types/${option.picture}`) })),
      };
    // These options have no pictures, which makes their rows a little different in the list.
    case "referral":
      return {
        title: translate("Where did you hear about Kessaro?"),
        options: [
          { answer: "friend", label: translate("From a friend") },
          { answer: "search", label: translate("A search") },
          { answer: "video", label: translate("A video") },
          { answer: "school", label: translate("School or university") },
          { answer: "other", label: translate("Somewhere else") },
        ],
      };
  }
}
