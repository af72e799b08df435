/*
 * Finds the title and sentence of a landing page by its kind and slug. The home page has one fixed
 * text, subjects share a sentence and put their name into a common title, and personas and
 * features have a pair of their own. The tables hold English texts, and landingTextOf translates
 * them when asked. An unknown slug gives undefined, which the route turns into a redirect.
 */
import { translate } from "#client/runtime/translate.ts";

/**
 * The kind says which table is searched. A new one needs a branch or a table in landingTextOf, or
 * the lookup by kind no longer passes the type check.
 */
export type LandingKind = "for" | "features" | "home" | "subjects";

export interface LandingText {
  title: string;
  sentence: string;
}

/** Nothing for an address that no page has. */
export function landingTextOf(kind: LandingKind, slug: string): LandingText | undefined {
  // There is one home page, so the slug is not looked at, and this kind never gives undefined.
  if (kind === "home") {
    return {
      title: translate("Write it down once, and keep it"),
      sentence: translate("Your notes and your flashcards are the same lines. Each comes back before you forget it."),
    };
  }
  if (kind === "subjects") {
    // The slug comes from the address. Without this check, "constructor" would find what objects
    // inherit, and be handled as if it were a subject.
    if (!Object.hasOwn(subjects, slug)) return undefined;
    // The subject is translated by itself and then put into the title: "arts" becomes "the arts",
    // and the title "Flashcards for the arts".
    const subject = translate(subjects[slug]);
    return {
      title: translate("Flashcards for {{subject}}", { subject }),
      sentence: translate(
        "Write your notes once. Every line can become a card that comes back just before you forget it.",
      ),
    };
  }
  // The returns above leave just "for" and "features", which is why this object needs no other
  // keys.
  const texts = { for: personas, features }[kind];
  // A slug counts within its own kind alone: "tabs" is found under "features", but gives undefined
  // under "for".
  if (!Object.hasOwn(texts, slug)) return undefined;
  const [title, sentence] = texts[slug];
  return { title: translate(title), sentence: translate(sentence) };
}

/**
 * The tuple makes a missing sentence a type error. The record claims a value for any string,
 * though, so the type does not remind anyone to check the slug first.
 */
type Texts = Readonly<Record<string, readonly [title: string, sentence: string]>>;

/**
 * Keys are the last part of the address under /for, so renaming one breaks links to its page: the
 * old address then redirects to "/". The table stands below the function that reads it, which
 * works because the function is called after the module has loaded.
 */
const personas: Texts = {
  "high-school-students": [
    "For high-school students",
    "All subjects in one place, and a few minutes of practice a day.",
  ],
  "college-students": ["For college students", "Lecture notes that turn into what you need for the exam."],
  "med-students": ["For medical students", "Thousands of facts, each asked again on the right day."],
  "graduate-students": ["For graduate students", "Read, connect what you have read, and find it again years later."],
  professionals: ["For professionals", "Keep what you learn at work, beside the notes that it came from."],
  "nursing-students": ["For nursing students", "From anatomy to medication: learn it once, and keep it."],
  "law-students": ["For law students", "Cases, rules and definitions, linked to each other."],
  "language-learners": ["For language learners", "Words in both directions, in the sentences where you met them."],
  "use-case-medical-school": ["Through medical school", "One knowledge base from the first term to the last exam."],
  "use-case-nursing": ["Through nursing school", "Notes for the ward and cards for the exam, from the same lines."],
  "use-case-anatomy": ["Learning anatomy", "Cover the labels of a picture, and name them from memory."],
  "use-case-language-learning": ["Learning a language", "Collect words as you read, and meet them again in time."],
};

/**
 * The routes compare two of these keys by name: "learn-any-pdf" brings the upload onto the page,
 * and "trap-method" can load an inviter. Rename them in both places.
 */
const features: Texts = {
  "learn-any-pdf": ["Learn any PDF", "Read, highlight, and make cards of what matters, side by side."],
  "spaced-repetition": ["Spaced repetition", "A card comes back when you are about to forget it, and not before."],
  "exam-scheduler": ["Exam scheduler", "Say when the exam is, and get a goal for each day until then."],
  "folders-and-documents": ["Folders and documents", "An outline that holds everything, as deep as you like."],
  fsrs: ["A scheduler that learns", "It follows how your own memory works, from every answer."],
  "pdf-annotation": ["PDF annotation", "Highlights become notes that lead back to their page."],
  "handwritten-notes": ["Handwritten notes", "Draw and write by hand, on pages within your notes."],
  "flashcards-from-handwritten-notes": [
    "Flashcards from handwriting",
    "Cover a part of the page, and be asked for it.",
  ],
  "instant-search": ["Instant search", "Results with every key, however many notes there are."],
  "lecture-recorder": ["Lecture recorder", "Each line of your notes knows what was said meanwhile."],
  tabs: ["Tabs", "Several documents at hand, and beside each other."],
  "text-reader": ["Text reader", "Read long texts, and keep the best lines."],
  "simple-tables": ["Simple tables", "Rows and columns in the middle of a note."],
  "advanced-tables": ["Advanced tables", "Tags with properties, filtered and sorted."],
  "table-flashcards": ["Flashcards from tables", "Each cell can ask for itself."],
  omnibar: ["Everything from the keyboard", "One field finds every note, command and setting."],
  "images-videos-audio": ["Images, videos and audio", "In your notes, and on both sides of your cards."],
  "offline-mode": ["Works offline", "Your notes are on your computer, and so is all that works with them."],
  "card-tab-completion": ["Card completion", "Type the question, and have an answer proposed."],
  "folder-priorities": ["Priorities", "Study what counts now, and only keep up the rest."],
  "multi-line-flashcards": ["Multi-line flashcards", "Lists and sets, asked item by item."],
  "ai-flashcards": ["AI flashcards", "Cards from your notes, for you to choose from."],
  "flashcard-insights": ["Flashcard insights", "See what sits, and what needs another look."],
  "card-table": ["All cards in a table", "Sort, filter and change many at once."],
  "linking-references": ["Links and references", "Each note shows what leads to it."],
  portals: ["Portals", "The same lines in several places, edited in any of them."],
  "math-latex": ["Formulas", "Write LaTeX, and see it set as you type."],
  "concept-descriptor": ["Concepts and descriptors", "A way of writing that gives good cards by itself."],
  "ultimate-spaced-repetition": ["Notes and cards in one", "No copying: the line that you wrote is the card."],
  "flashcard-generator": ["Flashcard generator", "Paste a text, and choose the cards that you want."],
  "ai-note-maker": ["AI note maker", "Notes from recordings and files, ready to be worked over."],
  "study-guide-maker": ["Study guide maker", "What a source holds, in the order in which to learn it."],
  "ai-quiz-maker": ["AI quiz maker", "Questions on your own material, with explanations."],
  "ppt-annotation": ["Slides with notes", "Write beside each slide while the lecture goes on."],
  "ai-study-tool": ["An assistant for studying", "Ask about your notes, and get answers with their source."],
  "trap-method": ["Study with a method", "Take notes, review, ask yourself, and practice."],
  "pdf-summarizer": ["PDF summarizer", "The main points of a long text, with the way back to each page."],
};

/**
 * One string for each subject and not a pair, as the sentence is shared. The names stand in a
 * title after "for", so they are in lower case unless English wants a capital, and bring an
 * article where they need one, as in "the driving test".
 */
const subjects: Readonly<Record<string, string>> = {
  "med-student": "medical school",
  "law-student": "law school",
  "language-learning": "languages",
  engineering: "engineering",
  "computer-science": "computer science",
  nursing: "nursing",
  biology: "biology",
  science: "science",
  literature: "literature",
  arts: "the arts",
  humanities: "the humanities",
  math: "math",
  "social-science": "social science",
  chemistry: "chemistry",
  "earth-science": "earth science",
  physics: "physics",
  "art-history": "art history",
  english: "English",
  history: "history",
  music: "music",
  philosophy: "philosophy",
  theater: "theater",
  dance: "dance",
  "film-and-tv": "film and TV",
  algebra: "algebra",
  arithmetic: "arithmetic",
  calculus: "calculus",
  geometry: "geometry",
  "discrete-math": "discrete math",
  "math-foundations": "the foundations of math",
  probability: "probability",
  statistics: "statistics",
  anthropology: "anthropology",
  business: "business",
  economics: "economics",
  "human-geography": "human geography",
  "political-science": "political science",
  psychology: "psychology",
  sociology: "sociology",
  "world-geography": "world geography",
  "driving-test": "the driving test",
  "computer-skills": "computer skills",
  hobbies: "hobbies",
  sports: "sports",
};
