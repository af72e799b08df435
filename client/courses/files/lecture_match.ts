import { removeDiacritics } from "#client/runtime/values/remove_diacritics.ts";

/** What a file's name is compared with. */
export interface MatchedLecture {
  number: number;
  title: string;
  fileIds: readonly string[];
}

const SHORTEST_WORD = 4;
const ENOUGH_WORDS = 0.6;

/** The lecture that a file belongs to: the one that has it, or by the number or the words of its name. */
export function matchFileToLecture<Lecture extends MatchedLecture>(
  { name, zibId }: { name: string; zibId?: string },
  lectures: readonly Lecture[],
): Lecture | undefined {
  const holder = zibId && lectures.find(({ fileIds }) => fileIds.includes(zibId));
  if (holder) return holder;
  const plain = plainName(name);
  const number = lectureNumberIn(plain);
  const numbered = number !== undefined && lectures.find((lecture) => lecture.number === number);
  if (numbered) return numbered;
  const words = new Set(wordsOf(plain));
  let best: { lecture: Lecture; share: number } | undefined;
  for (const lecture of lectures) {
    const titleWords = wordsOf(plainName(lecture.title)).filter((word) => word.length >= SHORTEST_WORD);
    const share = titleWords.filter((word) => words.has(word)).length / titleWords.length;
    if (share >= ENOUGH_WORDS && share > (best?.share ?? 0)) best = { lecture, share };
  }
  return best?.lecture;
}

/** "chem101 lecture 3" is 3, "2026-09-12 notes" and "bio 201 slides" have none. */
function lectureNumberIn(plain: string): number | undefined {
  const named = /(?:^|[^a-z])(?:lecture|lec|week|class|session|l|w)[\s_.#-]*(\d{1,3})(?!\d)/.exec(plain);
  const leading = /^(\d{1,2})(?!\d|[-.]\d)/.exec(plain);
  const found = named?.[1] ?? leading?.[1];
  return found === undefined ? undefined : Number(found);
}

function plainName(name: string): string {
  const withoutExtension = name.replace(/\.[a-z0-9]{2,5}$/i, "");
  return removeDiacritics(withoutExtension.toLowerCase());
}

const wordsOf = (text: string) => text.split(/[^\p{L}\p{N}]+/u).filter(Boolean);
