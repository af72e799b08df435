import { Random } from "../generate/random.ts";
import type { Result } from "../measurement.ts";
import { examTime, type Semester, Student, studyAsUsual, studyForExam } from "./student.ts";

const CARDS = 1500;
const DAYS = 60;
const SEEDS = 10;
/** The application's own number without an exam, and the one that did best here. */
const NEW_CARDS_A_DAY = [30, 40];

/**
 * Students who begin with new cards 60 days before their exam and miss every fifth day. One does what today's goal says; the
 * others give as many answers to plain FSRS. What counts is how many cards they have forgotten on the day of the exam.
 */
export async function measureExams(): Promise<Result[]> {
  const forgotten: number[] = [];
  const answers: number[] = [];
  const asUsual = NEW_CARDS_A_DAY.map((perDay) => ({ perDay, answers: [] as number[], forgotten: [] as number[] }));
  for (let seed = 0; seed < SEEDS; seed++) {
    const semester: Semester = { days: DAYS, isMissed: (day) => day % 5 === seed % 5 };
    const forgets = (student: Student) => CARDS - student.remembers(examTime(semester));
    const student = new Student(CARDS, new Random(seed));
    await studyForExam(student, semester);
    forgotten.push(forgets(student));
    answers.push(student.answers);
    for (const other of asUsual) {
      const usual = new Student(CARDS, new Random(seed));
      studyAsUsual(usual, student.answersPerDay, other.perDay);
      other.forgotten.push(forgets(usual));
      other.answers.push(usual.answers);
    }
  }
  return asUsual.flatMap((other): Result[] => {
    const against = `against FSRS with ${other.perDay} new cards a day`;
    const baseline = mean(other.forgotten);
    return [
      { what: `Forgotten of 1,500, ${against}`, unit: "cards", ours: mean(forgotten), baseline, budget: baseline },
      { what: `Answers, ${against}`, unit: "answers", ours: mean(answers), baseline: mean(other.answers) },
    ];
  });
}

function mean(values: readonly number[]): number {
  return values.reduce((sum, value) => sum + value, 0) / values.length;
}
