/*
 * Holds the texts of the pages on how learning works, as plain data without any layout.
 * learningArticles is a function and not a constant, so translate runs when the pages are asked
 * for and not when the module is loaded. A call therefore builds a new list with new objects:
 * compare articles by their page, not by identity. The English wording stands directly in the
 * calls to translate, so whoever edits a sentence changes what is handed over for translation too.
 */
import { translate } from "#client/runtime/translate.ts";

/**
 * An article is a title, a lead, and sections of a heading with paragraphs. The fields with words
 * for the reader go through translate, while page does not: it is part of an address and has to be
 * the same in all languages. It also has to differ from article to article, or two of them would
 * share one address. A new article goes to the place in the array where it should be read, as no
 * field holds its position.
 */
export interface Article {
  /** The end of its address. */
  page: string;
  /**
   * Written separately from page, though the two look alike: "Active recall" belongs to
   * "active-recall", but nothing derives one from the other. A title can therefore be reworded or
   * translated without moving the article to another address. The title of the first article, "How
   * learning works", also stands on the button of the home page that opens the hub. That is a call
   * of its own, so a change of one wording has to be made in both places.
   */
  title: string;
  /**
   * The main claim of the article in one or two sentences, as a single string and not as a list of
   * paragraphs. The sections below take it up: the lead on cognitive load speaks of "only a few
   * new things", and its first section makes that "about four new pieces". Whoever changes the
   * claim should read the sections again, since nothing in the code ties them together.
   */
  lead: string;
  /**
   * Sections and their paragraphs are shown in an order that carries meaning, as later ones build
   * on earlier ones. A paragraph is one plain string, so emphasis or links would need another
   * type. Some headings depend on what follows: "Three habits to begin with" has three paragraphs,
   * one for each habit, and a fourth would make the heading wrong. Numbers within a sentence
   * belong together as well: four times half an hour is set against two hours because both make
   * 120 minutes, so the comparison is about spreading alone.
   */
  sections: readonly { heading: string; paragraphs: readonly string[] }[];
}

/** The pages on how learning works, in the order in which they read best. */
export const learningArticles = (): readonly Article[] => [
  {
    page: "",
    title: translate("How learning works"),
    lead: translate(
      "Most of us were taught what to learn, hardly anybody how. A few findings are so well tested that every hour of study gains by them.",
    ),
    sections: [
      {
        heading: translate("What feels easy is often forgotten"),
        paragraphs: [
          translate(
            "Reading a chapter again feels like progress: each time it goes down more smoothly. But it is the text that has become familiar. Whether you could explain it tomorrow, without the book, is another question, and the answer is usually no.",
          ),
          translate(
            "What helps is effort of the right kind: remembering instead of rereading, coming back after a while instead of at once, and putting new things beside what you know already.",
          ),
        ],
      },
      {
        heading: translate("Three habits to begin with"),
        paragraphs: [
          translate("After each lecture, close everything and write down what you remember. Then look up the gaps."),
          translate("Make questions of your notes, and answer a few of them every day."),
          translate("Spread the work: four times half an hour brings more than two hours on one evening."),
        ],
      },
    ],
  },
  {
    page: "knowledge-structure",
    title: translate("Knowledge structure"),
    lead: translate("Facts that hang together are remembered together. A single one is soon lost."),
    sections: [
      {
        heading: translate("Why experts learn faster"),
        paragraphs: [
          translate(
            "Somebody who knows a field does not have a better memory. New things find a place there: this is like that, this is an exception, this is why the other thing works. Each such tie is one more way back to it.",
          ),
        ],
      },
      {
        heading: translate("Give each idea its place"),
        paragraphs: [
          translate(
            "Begin with the outline of a topic before its details: what are its three or four parts, and how do they depend on each other? An outline with lines below lines is made for this.",
          ),
          translate(
            "When you write down something new, ask what it belongs to, what it is the opposite of, and what follows from it. Link those notes. If you find nothing to link, you may not have understood it yet.",
          ),
        ],
      },
      {
        heading: translate("Say it in your own words"),
        paragraphs: [
          translate(
            "A copied sentence keeps the author's structure. Yours has to be built, and you notice at once where a piece is missing.",
          ),
        ],
      },
    ],
  },
  {
    page: "deliberate-practice",
    title: translate("Deliberate practice"),
    lead: translate("Doing something often is not the same as getting better at it."),
    sections: [
      {
        heading: translate("Work where it is hard"),
        paragraphs: [
          translate(
            "It is pleasant to solve what one can solve already, and it teaches little. Look for the step at which you hesitate, and practice just that one: the sign in the equation, the order of the phases, the word that never comes to mind.",
          ),
        ],
      },
      {
        heading: translate("Know at once how it went"),
        paragraphs: [
          translate(
            "Without an answer to compare with, mistakes become habits. Check each attempt while you still know how you got there, and say what exactly went wrong. “I was careless” is no finding; “I forgot to convert the units” is one.",
          ),
        ],
      },
      {
        heading: translate("Mix the kinds"),
        paragraphs: [
          translate(
            "Ten exercises of one kind train the calculation, but not the choice of the method. In an exam nobody tells you which chapter a question comes from: practice them shuffled.",
          ),
        ],
      },
    ],
  },
  {
    page: "active-recall",
    title: translate("Active recall"),
    lead: translate("Getting something out of your memory strengthens it more than putting it in once more."),
    sections: [
      {
        heading: translate("A test is practice, not only a measure"),
        paragraphs: [
          translate(
            "In many experiments one group reads a text several times, and another reads it once and then tries to remember it. After a few minutes the readers are ahead. After a week the others know clearly more.",
          ),
        ],
      },
      {
        heading: translate("Good questions"),
        paragraphs: [
          translate("Ask for one thing at a time. A card with five answers is five cards."),
          translate(
            "Ask why and how, not only what. “Why does the heart need valves?” brings back more than a list of their names.",
          ),
          translate("Answer before you look, aloud or in writing. A vague feeling of knowing does not count."),
        ],
      },
      {
        heading: translate("When you don't know"),
        paragraphs: [
          translate(
            "Try all the same for a few seconds. Even a failed attempt prepares the ground: the right answer, seen straight afterwards, stays better.",
          ),
        ],
      },
    ],
  },
  {
    page: "cognitive-load",
    title: translate("Cognitive load"),
    lead: translate("We can think about only a few new things at the same time. Good study material respects that."),
    sections: [
      {
        heading: translate("A narrow door"),
        paragraphs: [
          translate(
            "What you are thinking of right now has room for about four new pieces. More push each other out. What you know well takes hardly any room: a word is one piece, though it has many letters.",
          ),
        ],
      },
      {
        heading: translate("Take the load off"),
        paragraphs: [
          translate("Learn the terms first, then the process in which they occur."),
          translate(
            "Study worked examples before you solve problems on your own, and leave out one more step each time.",
          ),
          translate(
            "Keep pictures and their words together. Searching for “see figure 7b” uses up what you need for understanding.",
          ),
          translate("Put the phone in another room. Even a message that you don't read costs attention."),
        ],
      },
    ],
  },
  {
    page: "study-habits",
    title: translate("Study habits"),
    lead: translate("A plan that needs no willpower survives a bad week."),
    sections: [
      {
        heading: translate("Tie it to something"),
        paragraphs: [
          translate(
            "“After breakfast I do my cards” works better than “I will study more”. A fixed time and place spare you the decision, and the decision is the hard part.",
          ),
        ],
      },
      {
        heading: translate("Small and daily"),
        paragraphs: [
          translate(
            "Choose a daily goal that you reach even on a full day. Whoever does twenty cards every day gets further than somebody who plans a hundred and gives up after a week.",
          ),
          translate("If you miss a day, spread what was left undone. Don't try to do it all tomorrow."),
        ],
      },
      {
        heading: translate("Work, then rest"),
        paragraphs: [
          translate(
            "Study for about half an hour with full attention, then get up for five minutes. And sleep: during the night the brain sorts and strengthens what the day has brought. A night without it undoes a good part of the evening's work.",
          ),
        ],
      },
    ],
  },
  {
    page: "spaced-repetition",
    title: translate("Spaced repetition"),
    lead: translate("The best moment to repeat something is shortly before you would have forgotten it."),
    sections: [
      {
        heading: translate("Forgetting has a shape"),
        paragraphs: [
          translate(
            "Of something new we lose most within the first days, and then less and less. Each time that you remember it, the curve becomes flatter: the next repetition can wait longer, first days, then weeks, then months.",
          ),
        ],
      },
      {
        heading: translate("What the program does for you"),
        paragraphs: [
          translate(
            "It keeps this curve for each of your cards. From your answers it works out when each of them should come back, so that you see the difficult ones often and the easy ones seldom.",
          ),
          translate(
            "So be honest when you grade yourself. “Good” for something that you have guessed only means that it will be gone next time.",
          ),
        ],
      },
      {
        heading: translate("Before an exam"),
        paragraphs: [
          translate(
            "Begin early: spacing needs time to work with. Give your deck an exam date, and the repetitions are placed so that you know the most on that day.",
          ),
        ],
      },
    ],
  },
];
