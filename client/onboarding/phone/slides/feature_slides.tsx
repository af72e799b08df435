/*
 * Holds the words and pictures of the feature slides as plain data, which `FeatureSlide` lays out.
 * There are two tables: one has a preview and a result for each source of a quiz and is reached
 * through `quizSlide`, the other is exported and looked up by slide name. The picture elements are
 * created once, when the module loads, and are shared by all renderings, so nothing in the tables
 * can depend on onboarding state or call a hook. What differs between slides is said by the
 * optional fields, and a slide that leaves them out gets the plainest layout.
 */
import type { ReactNode } from "react";
import { LayersIcon, RecordLectureIcon, ScanIcon, TextDocumentIcon } from "#client/ui/icons/icons.ts";
import {
  AnnotatedSource,
  CapturedIdeas,
  CardsAmongNotes,
  ConnectedPhone,
  FolderList,
  GradientCheck,
  NestedBullets,
} from "../pictures/notes_pictures.tsx";
import { OutlineLine, Words } from "../pictures/sketch_parts.tsx";
import {
  ChosenCards,
  CourseSearch,
  LectureToCards,
  PdfToCards,
  PhotoToNotes,
  PlusMenuPicture,
  QuestionPicture,
  SharedCourses,
  SourcePicture,
} from "../pictures/study_pictures.tsx";
import { BenefitList } from "./benefits.tsx";

/** One thing that the application does. `translate` reads the tags in its texts. */
export interface FeatureSlideContent {
  /**
   * Handed to the title component as it stands, not translated by `FeatureSlide`. It may hold
   * `<bold>` and `<normal>` tags around the words whose weight differs, as in "Organize With
   * <bold>Folders</bold>". A tag that is opened has to be closed in the same string, and a
   * translation needs the same tags.
   */
  title: string;
  /**
   * Goes through `translate` in `FeatureSlide`, so the English sentence itself is what is looked
   * up. Changing a word here therefore also changes what the translations have to match. None of
   * the texts in the two tables uses a tag, unlike the titles.
   */
  text: string;
  /**
   * A finished element, not a component, so its props are fixed where the table is written. If it
   * is to be framed, either `isFaded` or `alt` must be set beside it. `HigherGradesSlide` sets
   * neither, and its list of benefits is put on the page without a frame.
   */
  picture: ReactNode;
  /** What the picture shows, for those who cannot see it. */
  alt?: string;
  /** The picture ends in the ground of the page. */
  isFaded?: boolean;
  /** Stands above the title, and all is centred then. */
  mark?: { picture: ReactNode; alt: string };
}

/**
 * Each key is a possible answer to the question of what to make quizzes from. The two slides of a
 * source belong together: the question in the result is answered by the material in the preview,
 * so change them as a pair. `right` counts from zero: with the answers Marble, Granite and
 * Sandstone, 1 means Granite, which the notes in the preview name as well. `satisfies` checks that
 * both parts are there and still keeps the four exact keys, which `quizSlide` needs for its key
 * type. An annotation with `Record<string, …>` would lose them.
 */
const quizSources = {
  scan: {
    preview: {
      title: "<bold>Snap a Page,</bold> Get a Quiz",
      text: "Take a photo of your notes or your textbook. The words on it become questions.",
      picture: (
        <SourcePicture icon={ScanIcon} hue="orange" name="Notes from Tuesday">
          <OutlineLine>Igneous rock: cooled magma</OutlineLine>
          <OutlineLine>Granite cools slowly</OutlineLine>
        </SourcePicture>
      ),
    },
    result: {
      title: "Your <bold>Page Asks Back</bold>",
      text: "Answer right away. What you miss comes back as a flashcard.",
      picture: (
        <QuestionPicture
          question="Which rock is cooled magma?"
          answers={["Marble", "Granite", "Sandstone"]}
          right={1}
        />
      ),
    },
  },
  pdf: {
    preview: {
      title: "<bold>Upload a PDF,</bold> Get a Quiz",
      text: "Choose the chapter that your exam is about. It is read page by page.",
      picture: (
        <SourcePicture icon={TextDocumentIcon} hue="red" name="Immunology.pdf">
          <Words>White blood cells defend the body. Some of them remember what they have met before.</Words>
        </SourcePicture>
      ),
    },
    result: {
      title: "Questions <bold>From Your Chapter</bold>",
      text: "Each one leads back to the page that it was made of.",
      picture: (
        <QuestionPicture
          question="What defends the body?"
          answers={["White blood cells", "Platelets", "Enzymes"]}
          right={0}
        />
      ),
    },
  },
  recording: {
    preview: {
      title: "<bold>Record a Lecture,</bold> Get a Quiz",
      text: "Put your phone on the table. What is said becomes text, and the text becomes questions.",
      picture: (
        <SourcePicture icon={RecordLectureIcon} hue="purple" name="Psychology, week 3">
          <Words>“… Pavlov rang a bell each time he fed his dogs …”</Words>
        </SourcePicture>
      ),
    },
    result: {
      title: "Find Out <bold>What You Heard</bold>",
      text: "Ten questions on the way home, and the lecture stays with you.",
      picture: (
        <QuestionPicture question="What did Pavlov ring?" answers={["A friend", "A doorbell", "A bell"]} right={2} />
      ),
    },
  },
  notes: {
    preview: {
      title: "<bold>Pick Your Notes,</bold> Get a Quiz",
      text: "Any document will do, or a whole folder of them.",
      picture: (
        <SourcePicture icon={LayersIcon} hue="blue" name="French Revolution">
          <OutlineLine>1789: storming of the Bastille</OutlineLine>
          <OutlineLine>1793: the king is dead</OutlineLine>
        </SourcePicture>
      ),
    },
    result: {
      title: "Practice <bold>What You Wrote</bold>",
      text: "See which of your notes sit, and which need another look.",
      picture: (
        <QuestionPicture question="When was the Bastille stormed?" answers={["1789", "1793", "1815"]} right={0} />
      ),
    },
  },
} satisfies Record<string, Record<"preview" | "result", FeatureSlideContent>>;

/** What quizzes can be made of, by the answer to that question. */
export function quizSlide(chosen: string | undefined, part: "preview" | "result"): FeatureSlideContent {
  // The cast only quiets the compiler, since `chosen` may be undefined or a name that is not in
  // the table. Such a lookup gives undefined, and `??` then puts the scan source in its place. So
  // `quizSlide(undefined, "preview")` shows "Snap a Page", and somebody who reaches the slide
  // without having answered still sees a complete one. Because of this fallback, a misspelt key
  // shows up as the wrong slide and not as an error.
  const source = quizSources[chosen as keyof typeof quizSources] ?? quizSources.scan;
  // The spread makes a new object, so the shared table is left as it is. The entries have no `alt`
  // of their own, and adding it here is what makes `FeatureSlide` choose the framed picture, since
  // none of them is faded. An `alt` written into an entry would be overwritten, because this one
  // comes last.
  return { ...source[part], alt: "Workflow Preview" };
}

/** By the names that usage records and the flows give them. */
export const featureSlides = {
  SyncedEverywhereSlide: {
    title: "Your Study Headquarters is Now Mobile!",
    text: "All content syncs automatically between your devices. Enjoy full offline access on mobile, desktop, and web devices.",
    picture: <ConnectedPhone />,
    alt: "Phone with brain, Kessaro, and an abstract shape connecting them",
    mark: { picture: <GradientCheck />, alt: "Green gradient check" },
  },
  QuickCaptureSlide: {
    title: "Quick-Capture <normal>Your Ideas</normal>",
    text: "Never lose an idea again. Captured ideas are added to your “Today’s Note”, where you can organize and brainstorm further.",
    picture: <CapturedIdeas />,
    isFaded: true,
  },
  RecordLecturesSlide: {
    title: "<bold>Record Lectures,</bold> Get Flashcards",
    text: "Hit record during class. Our AI transcribes every word in real time and automatically generates flashcards, quizzes, and summaries.",
    picture: <LectureToCards />,
    alt: "Record lecture to flashcards",
  },
  RecordFromPlusSlide: {
    title: "Start Recording From the <bold>Plus Button</bold>",
    text: 'Tap "+" and select Record. Works for lectures, study groups, or meetings. Live transcription means nothing gets missed.',
    picture: <PlusMenuPicture chosen="Record" />,
    alt: "How to start recording",
  },
  SnapPhotoSlide: {
    title: "<bold>Snap a Photo,</bold> Get Digital Notes",
    text: "Point your camera at handwritten notes, whiteboards, or printed pages. Our AI reads the text and turns it into editable notes and flashcards.",
    picture: <PhotoToNotes />,
    alt: "Scan notes to flashcards",
  },
  CaptureFromPlusSlide: {
    title: "Capture From the <bold>Plus Button</bold>",
    text: 'Tap "+" and select Capture. Great for diagrams, textbook pages, or your own handwritten notes. AI handles the rest.',
    picture: <PlusMenuPicture chosen="Capture" />,
    alt: "How to capture notes",
  },
  ReadyMadeNotesSlide: {
    title: "<bold>Ready-Made Notes</bold> for Your Courses",
    text: "Browse thousands of shared notes and flashcard sets from other students. Find your course and start studying instantly — no setup needed.",
    picture: <SharedCourses />,
    alt: "Community shared notes",
  },
  SearchCourseSlide: {
    title: "Search for <bold>Your Course</bold>",
    text: "Use the search to find notes for your classes. One tap adds them to your library with flashcards and quizzes ready to go.",
    picture: <CourseSearch />,
    alt: "How to search shared notes",
  },
  PdfToFlashcardsSlide: {
    title: "<bold>Flashcards, Quizzes, and More</bold> From Any PDF",
    text: "Upload your textbooks, lecture slides, or study notes. Our AI reads every page and creates flashcards and quizzes tailored to the content.",
    picture: <PdfToCards />,
    alt: "PDF to flashcards",
  },
  UploadFromPlusSlide: {
    title: "Upload From the <bold>Plus Button</bold>",
    text: 'Tap "+" and attach your PDFs, slides, or e-books. We\'ll turn them into flashcards so you can start learning right away.',
    picture: <PlusMenuPicture chosen="Upload" />,
    alt: "How to upload PDFs",
  },
  CardsInNotesSlide: {
    title: "<bold>Create Flashcards</bold> in Your Notes",
    text: "With Kessaro, now your notes and cards live together. Each bullet point can become a card while maintaining its context in your notes.",
    picture: <CardsAmongNotes />,
    alt: "Kessaro Editor Preview",
    isFaded: true,
  },
  BulletsSlide: {
    title: "Documents <normal>made of</normal> Bullets",
    text: "Use bullets to organize ideas naturally. Link bullets to connect your notes.",
    picture: <NestedBullets />,
    isFaded: true,
  },
  SourceMaterialsSlide: {
    title: "<normal>Attach</normal> Source Materials",
    text: "Annotate and create flashcards and quizzes. From PDFs, PPTs, webpages, and more.",
    picture: <AnnotatedSource />,
    isFaded: true,
  },
  FoldersSlide: {
    title: "Organize With <bold>Folders</bold>",
    text: "For your subjects, hobbies, or projects.",
    picture: <FolderList />,
    isFaded: true,
  },
  HigherGradesSlide: {
    title: "Get <bold>Higher Grades in Less Time</bold>",
    text: "91% of Kessaro students report feeling more prepared for exams with less study stress.",
    picture: <BenefitList />,
  },
  GenerateFlashcardsSlide: {
    title: "Generate <bold>Flashcards</bold>",
    text: "Review and select exactly what you'll learn. Our AI cards build the perfect study set focused on what matters most to you.",
    picture: <ChosenCards />,
    alt: "Generating Cards on Mobile",
  },
} satisfies Record<string, FeatureSlideContent>;
