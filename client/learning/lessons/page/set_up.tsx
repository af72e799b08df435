/*
 * Lets the student choose how a lesson is shown, how it is worded and which topics it leaves out,
 * then hands wording and left-out lines to `onStart`. The learnt sections are loaded first,
 * because the form works out its first choice from them when it mounts. After that the set of
 * skipped topic keys is the shared state: the checkboxes and the student's note both change it,
 * and starting turns it into outline lines. Format and wording are kept in the lesson preferences
 * instead, and are set as soon as they are picked.
 */
import { type ReactElement, useEffect, useRef, useState } from "react";
import { getLanguageSpecForConfiguredUserDataStoreLanguage } from "#client/ai_calls/calls/language_spec.ts";
import { titleOrUntitled } from "#client/model/zib/title_or_untitled.ts";
import { failures } from "#client/runtime/needs.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { AiFeature, enableAIFeatures } from "#client/settings/ai_features.ts";
import { noServerText } from "#client/storage/backend/backend_request.ts";
import { CalloutBox } from "#client/ui/controls/banner.tsx";
import { Button } from "#client/ui/controls/button.tsx";
import { Checkbox } from "#client/ui/controls/checkbox.tsx";
import { OptionCard } from "#client/ui/controls/radio.tsx";
import { SegmentedControl } from "#client/ui/controls/segmented_control.tsx";
import { CenteredSpinner } from "#client/ui/controls/spinner.tsx";
import { TextArea } from "#client/ui/controls/text_field.tsx";
import { LessonModePills } from "#client/ui/display/tool_pills.tsx";
import { useAsync } from "#client/ui/hooks/use_async.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { BookOpenTextIcon, DrawingPenIcon, FileIcon } from "#client/ui/icons/icons.ts";
import { GraduationCapMascot } from "#client/ui/mascot/graduation_cap_mascot.tsx";
import { type LessonPreferences, lessonPreferences } from "../player/lesson_settings.ts";
import { callForLesson, LessonFocus } from "../run/lesson_calls.ts";
import { getLessonErrorMessage } from "../run/lesson_errors.ts";
import type { LessonSettings, LessonSource } from "../run/lesson_source.ts";
import { findLearntSections, type LearntSection } from "./learnt_sections.ts";
import { LessonPdfPages } from "./lesson_pdf_pages.ts";
import { findFinishedLessons, LessonPreview } from "./lesson_preview.tsx";
import { buildLessonTopics } from "./lesson_topics.ts";
import { SetUpQuestion } from "./set_up_question.tsx";

interface LessonSetUpProps {
  source: LessonSource;
  lessonKey: string;
  /** What was chosen the last time. */
  settings: LessonSettings;
  /** Why there is no lesson. */
  error?: string;
  /**
   * Gets the complete choice, both from the main button and from "Try again" beside an error.
   */
  onStart(settings: LessonSettings): void;
  /** Where there is a lesson already: back to it. */
  onCancel?(): void;
}

/** What comes before a lesson: its wording, and what the student knows already. */
export function LessonSetUp(props: LessonSetUpProps): ReactElement {
  const { source } = props;
  // The form is mounted only once this is there. With an empty list in the meantime it would fix
  // its topics as not known, since it builds them a single time.
  const learnt = useAsync(() => findLearntSections(source), [source]);
  return learnt ? <SetUp {...props} learnt={learnt} /> : <CenteredSpinner />;
}

function SetUp(props: LessonSetUpProps & { learnt: readonly LearntSection[] }): ReactElement {
  const { source, lessonKey, settings, error, learnt, onStart, onCancel } = props;
  const { section } = source;
  // Built once, so that the keys in `skipped` go on fitting the topics and the search for finished
  // lessons below doesn't start again with each render.
  const [topics] = useState(() => buildLessonTopics(section, learnt));
  // A topic starts as left out if other sections taught all of it and the student has not chosen
  // yet, or if each of its lines was left out the last time. After a choice the first reason no
  // longer counts: a known topic that the student brought back stays in. If only two of a topic's
  // three lines were skipped, it stays in too.
  const [skipped, setSkipped] = useState(
    () =>
      new Set(
        topics
          .filter(
            ({ lines, coverage }) =>
              (coverage === "known" && !settings.isChosen) ||
              lines.every((line) => settings.skippedLines.includes(line)),
          )
          .map(({ key }) => key),
      ),
  );
  // The only topic may be left out already, and has to be brought back then.
  const [hasChoice] = useState(topics.length > 1 || skipped.size > 0);
  // Changed in place by the chips below. It causes no render itself; each chip waits for its own
  // promise.
  const [pictures] = useState(() => new Map<string, Promise<string | undefined>>());
  const lessons = useAsync(() => {
    // One learnt section can be the source of several topics. They all hold the same object, so
    // the set keeps it once and its storage is opened once.
    const known = new Set(topics.flatMap(({ sources }) => sources));
    return findFinishedLessons([...known].map((each) => each.source));
  }, [topics]);
  const [preview, setPreview] = useState<{ section: LearntSection; about: string }>();
  // Undefined while the finished lessons are still being looked up, and then no preview is drawn.
  const shown = preview && lessons?.get(preview.section.sectionId);
  // Without this the page shows a notice instead of the questions and the start button, and an
  // error comes without "Try again".
  const canWrite = useReactive(() => enableAIFeatures(AiFeature.LearnPDF), [], "canWriteLessons");
  const wording = useReactive(() => lessonPreferences.get("wording"), [], "wording");
  const start = () => {
    // Lines are handed on rather than keys, because the settings hold lines, and these are
    // compared with the topics at the next set-up.
    const left = topics.filter(({ key }) => skipped.has(key)).flatMap(({ lines }) => lines);
    // `isChosen` is set even if nothing was changed: what the student saw and started with counts
    // as chosen.
    onStart({ simpleEnglish: wording === "clear", skippedLines: left, isChosen: true });
  };
  return (
    <div
      className="flex h-full flex-col gap-8 overflow-y-auto px-[max(24px,50%-256px)] py-16 max-sm:gap-5 max-sm:py-6"
      data-test="Interactive Learn Set Up"
    >
      <header>
        <GraduationCapMascot pose="hello" size={72} decorative className="mb-4" />
        <h1 className="text-balance font-[650] text-3xl">{section.title}</h1>
        <p className="mt-2 text-base zq-clr-content-secondary">
          {translate("A lesson with a tutor who draws, asks, and comes back to what you did not get.")}
        </p>
        {canWrite && <LessonModePills source={source.zib} className="mt-3" />}
      </header>
      {error && (
        <CalloutBox theme="error" label={translate("There is no lesson yet")}>
          <p>{error}</p>
          {canWrite && (
            <Button size="small" className="mt-2" onClick={start}>
              {translate("Try again")}
            </Button>
          )}
        </CalloutBox>
      )}
      {canWrite ? (
        <>
          <FormatChoice />
          <SetUpQuestion
            title={translate("Wording")}
            question={translate("Which words shall I use?")}
            answer={wording === "clear" ? translate("Simplified") : translate("Technical")}
            isOneChoice
          >
            <SegmentedControl<LessonPreferences["wording"]>
              theme="pill"
              aria-label={translate("Wording")}
              value={wording}
              onSelect={(chosen) => lessonPreferences.set("wording", chosen)}
              segments={[
                {
                  value: "technical",
                  label: translate("Technical"),
                  tooltip: translate("Precise wording, like your textbook. Uses the field’s terms freely."),
                },
                {
                  value: "clear",
                  label: translate("Simplified"),
                  tooltip: translate(
                    "Shorter sentences and everyday words. Technical terms are kept and explained the first time.",
                  ),
                },
              ]}
            />
          </SetUpQuestion>
          {hasChoice && (
            <SetUpQuestion
              title={translate("What it covers")}
              question={translate("What shall we go through?")}
              answer={
                skipped.size === 0
                  ? translate("All of it")
                  : topics.flatMap(({ key, title }) => (skipped.has(key) ? [] : title)).join(", ") ||
                    translate("Nothing")
              }
            >
              <ul className="flex flex-col gap-1.5">
                {topics.map(({ key, title, lines, sources }) => (
                  <li key={key} className="flex flex-wrap items-center gap-2">
                    <Checkbox
                      label={title}
                      checked={!skipped.has(key)}
                      onChange={(isWanted) => {
                        // A copy, because React skips the render when it gets the same set again,
                        // and because the note below may still hold the old one as its starting
                        // point.
                        const next = new Set(skipped);
                        // The box says what is wanted while the set holds what is not, so ticking
                        // removes the key.
                        if (isWanted) next.delete(key);
                        else next.add(key);
                        setSkipped(next);
                      }}
                    />
                    {sources.map((each) => (
                      <KnownFrom
                        key={each.sectionId}
                        section={each}
                        pictures={pictures}
                        onOpen={
                          lessons?.has(each.sectionId)
                            ? () => setPreview({ section: each, about: [title, ...lines].join(" ") })
                            : undefined
                        }
                      />
                    ))}
                  </li>
                ))}
              </ul>
              <PriorKnowledgeNote source={source} lessonKey={lessonKey} skipped={skipped} onSkip={setSkipped} />
            </SetUpQuestion>
          )}
          <div className="flex gap-2">
            <Button
              kind="primary"
              size="large"
              disabled={topics.length > 0 && topics.every(({ key }) => skipped.has(key))}
              data-test="Interactive Learn Start"
              onClick={start}
            >
              {onCancel
                ? translate("Regenerate lesson")
                : error
                  ? translate("Retry preparing the lesson")
                  : translate("Start the lesson")}
            </Button>
            {onCancel && (
              <Button size="large" onClick={onCancel}>
                {translate("Back to the lesson")}
              </Button>
            )}
          </div>
        </>
      ) : (
        <CalloutBox>{noServerText()}</CalloutBox>
      )}
      {preview && shown && (
        <LessonPreview
          source={preview.section.source}
          lesson={shown}
          about={preview.about}
          onClose={() => setPreview(undefined)}
        />
      )}
    </div>
  );
}

interface KnownFromProps {
  section: LearntSection;
  /** Of other sources, by their ids: each is opened once. */
  pictures: Map<string, Promise<string | undefined>>;
  /**
   * Missing where the section has no finished lesson to show, or while that is still being looked
   * up.
   */
  onOpen?(): void;
}

/** Where a topic was taught before. A press shows what was said there. */
function KnownFrom({ section, pictures, onOpen }: KnownFromProps): ReactElement {
  const { place, source, title: sectionName } = section;
  const isElsewhere = place === "other source";
  // All three are worked out and `place` picks one. For another source its own title is shown, and
  // the name of the section is left to the tooltip.
  const text = {
    earlier: translate("Earlier in this source: {{sectionName}}", { sectionName }),
    later: translate("Another section in this source: {{sectionName}}", { sectionName }),
    "other source": titleOrUntitled(source.zib),
  }[place];
  const look = "flex max-w-72 items-center gap-1.5 rounded-full px-2 py-0.5 text-sm zq-clr-background-tertiary";
  const content = (
    <>
      {isElsewhere && <SourcePicture source={source} pictures={pictures} />}
      <span className="truncate">{text}</span>
    </>
  );
  // With nothing to open it is plain text, so that it can't be pressed or reached as a button.
  if (!onOpen) {
    return (
      <span title={sectionName} className={`${look} zq-clr-content-secondary`}>
        {content}
      </span>
    );
  }
  return (
    <button type="button" title={sectionName} className={`${look} hover:zq-clr-content-accent`} onClick={onOpen}>
      {content}
    </button>
  );
}

/** Its first page, by which people know it. */
function SourcePicture({
  source: { zib },
  pictures,
}: Pick<KnownFromProps, "pictures"> & { source: LessonSource }): ReactElement {
  const picture = useAsync(() => {
    // The map keeps the promise and not the picture, so chips that ask while the file is still
    // opening share one request. Three topics known from the same file open it once. A failed
    // attempt is kept as well, as undefined, and isn't repeated while the form is there.
    const known = pictures.get(zib._id) ?? firstPageOf(zib);
    pictures.set(zib._id, known);
    return known;
  }, [zib, pictures]);
  // The icon shows while the picture is on its way, and stays if there is none.
  return picture ? (
    <img src={picture} alt="" className="h-4 w-auto shrink-0 rounded-[2px] border" />
  ) : (
    <FileIcon size={13} className="shrink-0" />
  );
}

async function firstPageOf(zib: LessonSource["zib"]): Promise<string | undefined> {
  // An instance of its own, since each one belongs to a single file and this file is not that of
  // the lesson.
  const pages = new LessonPdfPages(zib);
  try {
    // The `await` matters: without it the file would be closed before the picture is drawn, and a
    // failure would get past the `catch`.
    return await pages.pictureOf(1, "thumbnail");
  } catch {
    // The picture is only an ornament to the title, so a failure leaves the icon and doesn't reach
    // the form.
    return undefined;
  } finally {
    pages.close();
  }
}

/**
 * The values are those of the "format" preference. The answer above the cards is looked up here
 * without a fallback, so a new format needs its entry in this list.
 */
const formats = [
  {
    value: "whiteboard",
    Icon: DrawingPenIcon,
    // A function, so that the text is translated when it is drawn and not once when the module
    // loads.
    title: () => translate("On a whiteboard"),
    note: () => translate("A tutor draws and explains. You can stop it at any time."),
  },
  {
    value: "read",
    Icon: BookOpenTextIcon,
    title: () => translate("To read"),
    note: () => translate("Page by page, as quickly as you like."),
  },
] as const;

/** It can be changed during the lesson too. */
function FormatChoice(): ReactElement {
  // There is no state of its own here: a card sets the preference, and the new value comes back
  // through this.
  const format = useReactive(() => lessonPreferences.get("format"), [], "lessonFormat");
  return (
    <SetUpQuestion
      title={translate("How the lesson is shown")}
      isTitleHidden
      question={translate("How shall I teach you?")}
      answer={formats.find(({ value }) => value === format)!.title()}
      isOneChoice
    >
      <div className="flex flex-col gap-2">
        {formats.map(({ value, Icon, title, note }) => (
          <OptionCard
            key={value}
            isSelected={format === value}
            onSelect={() => lessonPreferences.set("format", value)}
            title={
              <span className="flex items-center gap-2">
                <Icon size={18} className="zq-clr-content-secondary" />
                {title()}
              </span>
            }
            subtitle={note()}
          />
        ))}
      </div>
    </SetUpQuestion>
  );
}

/** In the student's own words what they know. A second note takes the place of the first. */
function PriorKnowledgeNote({
  source,
  lessonKey,
  skipped,
  onSkip,
}: Pick<LessonSetUpProps, "source" | "lessonKey"> & {
  skipped: ReadonlySet<string>;
  /**
   * Takes the complete new set, which replaces the old one, and not just what was added.
   */
  onSkip(skipped: Set<string>): void;
}): ReactElement {
  const [note, setNote] = useState("");
  // The three outcomes share one object that is replaced as a whole. A new request thereby clears
  // the error or the hint of the last one.
  const [check, setCheck] = useState<{ isRunning?: boolean; error?: string; missing?: readonly string[] }>({});
  /** Before the last note. */
  const before = useRef<ReadonlySet<string>>(undefined);
  const request = useRef<AbortController>(undefined);
  // The ref is read on leaving and not on mounting, so this stops whichever request is running
  // then.
  useEffect(() => () => request.current?.abort(), []);
  const send = async () => {
    if (!note.trim() || check.isRunning) return;
    // Set by the first note and kept from then on, so a second note starts from the same place. If
    // A was left out at first, a note that adds B gives A and B; a second one that adds C gives A
    // and C.
    before.current ??= skipped;
    setCheck({ isRunning: true });
    // A new controller each time, since one that was aborted stays so.
    const { signal } = (request.current = new AbortController());
    try {
      // Built here without the learnt sections. These change coverage and sources but not the
      // keys, so the answer fits the keys in `skipped`.
      const topics = buildLessonTopics(source.section).map(({ key, title }) => ({ key, title, pages: [] }));
      const languageSpec = Tracker.nonreactive(() => getLanguageSpecForConfiguredUserDataStoreLanguage());
      const args = { topics, note, languageSpec };
      const focus = await callForLesson("lessonFocus", { source, lessonKey, args, result: LessonFocus, signal });
      // What the student wants to focus on wins over both lists. With A left out before, B and C
      // to skip, and A and C in focus, only B is left out.
      onSkip(new Set([...before.current, ...focus.skip].filter((key) => !focus.focus.includes(key))));
      setCheck({ missing: focus.missing });
    } catch (error) {
      // After a cancel the state is already reset, and a newer request may be running whose state
      // this one must not overwrite.
      if (signal.aborted) return;
      failures().report(error, "Prior knowledge note update failed");
      setCheck({ error: getLessonErrorMessage(error) });
    }
  };
  return (
    <form
      className="mt-4 flex flex-col items-start gap-2"
      onSubmit={(event) => {
        // Otherwise the browser would submit the form itself and load the page anew.
        event.preventDefault();
        void send();
      }}
    >
      <TextArea
        rows={2}
        className="w-full"
        label={translate("What do you know already?")}
        value={note}
        onChange={setNote}
        error={check.error}
        hint={
          check.missing?.length
            ? translate("Not in this section: {{topics}}", { topics: check.missing.join(", ") })
            : undefined
        }
      />
      <div className="flex gap-2">
        <Button type="submit" size="small" isLoading={check.isRunning} disabled={!note.trim()}>
          {translate("Leave that out")}
        </Button>
        {check.isRunning && (
          <Button
            kind="quiet"
            size="small"
            onClick={() => {
              request.current?.abort();
              // An aborted request ends without touching the state, so the button would go on
              // loading if it weren't reset here.
              setCheck({});
            }}
          >
            {translate("Cancel")}
          </Button>
        )}
      </div>
    </form>
  );
}
