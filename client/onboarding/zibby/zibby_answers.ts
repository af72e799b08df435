import { type Goal, goalOfAchievement, type Persona, personaOfIdentity, type SurveyQuestion } from "../survey.ts";

/** What the person has chosen to begin with. It follows from who they are and what they want. */
interface SubjectChoice {
  typedSubject?: string;
  /** Where they begin when they bring no PDF. */
  folderId?: string;
}

export interface ZibbyAnswers extends SubjectChoice {
  answers: Partial<Record<SurveyQuestion, string>>;
  goal: Goal;
  persona?: Persona;
}

const noSubject: Record<keyof SubjectChoice, undefined> = { typedSubject: undefined, folderId: undefined };

export function withAnswer(before: ZibbyAnswers, question: SurveyQuestion, answer: string): ZibbyAnswers {
  const after = { ...before, answers: { ...before.answers, [question]: answer } };
  if (question === "achievement") {
    const goal = goalOfAchievement(answer);
    return goal === before.goal ? after : { ...after, goal, ...noSubject };
  }
  if (question === "identity") {
    const persona = personaOfIdentity(answer);
    const goal = persona === "student" ? "class" : "personal";
    return persona === before.persona ? after : { ...after, persona, goal, ...noSubject };
  }
  return after;
}
