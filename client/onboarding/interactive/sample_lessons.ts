/*
 * Loads ready-made lessons from JSON files of the web app and puts them in order of their nearness
 * to a subject. findSampleLessons starts the classification and the loads side by side, drops the
 * samples that fail, and keeps the listed order where nothing is known of the subject.
 * loadSampleLesson goes through loadsById and leaves failures to its caller, after fetchSample has
 * logged how far the load got.
 */
import { runAIDecisionCallAsync } from "#client/ai_calls/calls/decisions.ts";
import { getLanguageSpecForConfiguredUserDataStoreLanguage } from "#client/ai_calls/calls/language_spec.ts";
import { reportErrorToSentry } from "#client/diagnostics/error_reporter.ts";
import { addPersistedLog } from "#client/diagnostics/persisted_logs.ts";
import { type InteractiveLearnLesson, readLesson } from "#client/records/lessons/lesson.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { messageOf } from "#client/runtime/values/message_of.ts";
import { PromiseMap } from "#client/runtime/waiting/promise_map.ts";
import { AiFeature, enableAIFeatures } from "#client/settings/ai_features.ts";
import { webAppBaseUrl } from "#libs/shared/env.ts";
import { isIgnorableOnboardingError } from "../failure_reports.ts";

/** A lesson that is written already, for who has nothing of their own at hand. */
export interface SampleLesson {
  /**
   * Also the name of the JSON file, without its ending.
   */
  id: string;
  title: string;
  lesson: InteractiveLearnLesson;
  /** Addresses, by page number. */
  pageImages: Readonly<Record<string, string>>;
}

/** `area`: as a model names what a subject belongs to. */
const samples = () => [
  { id: "cells", title: translate("Cells"), area: "biology" },
  { id: "french-revolution", title: translate("The French Revolution"), area: "history" },
  { id: "supply-and-demand", title: translate("Supply and demand"), area: "economics" },
];

/** Those that the server has, the ones nearest to the subject first. */
export async function findSampleLessons(subject: string): Promise<SampleLesson[]> {
  const [areas, ...loaded] = await Promise.all([
    classifyOnboardingSubject(subject),
    ...samples().map(async ({ area, id }) => {
      // One failed load would reject the whole Promise.all and take the other samples with it.
      // fetchSample has logged it by then.
      const sample = await loadSampleLesson(id).catch(() => undefined);
      return sample && { area, sample };
    }),
  ]);
  // Highest probability first, and an area without one counts as 0. With history at 0.7 and
  // biology at 0.2, the order is the French Revolution, Cells, Supply and demand. Equal ones keep
  // their listed order, because the sort is stable.
  return loaded
    .filter((each) => each !== undefined)
    .sort((a, b) => (areas[b.area] ?? 0) - (areas[a.area] ?? 0))
    .map(({ sample }) => sample);
}

const loadsById = new PromiseMap<string, SampleLesson>();

/** Once a page. */
export function loadSampleLesson(sampleId: string): Promise<SampleLesson> {
  return loadsById.getOrAsk(sampleId, () => fetchSample(sampleId));
}

/**
 * Has a slash at both ends, since the site's address and the file name are joined to it as they
 * are.
 */
const FOLDER = "/data/interactive_onboarding/";
/** The files name each other by the address of the site for which they were written. */
const siteOfSamples = new RegExp(`^https?://[^/]+(?=${FOLDER})`);

async function fetchSample(sampleId: string): Promise<SampleLesson> {
  const startedAt = performance.now();
  // Tells the log where it broke: "fetch" until there is a response, "http" for a bad status or a
  // body that can't be read, "parse" for all that follows.
  let stage = "fetch";
  let httpStatus: number | undefined;
  try {
    const response = await fetch(`${webAppBaseUrl}${FOLDER}${sampleId}.json`);
    [stage, httpStatus] = ["http", response.status];
    const failure = () => new Error(translate("Could not load the sample lesson."));
    if (!response.ok) throw failure();
    const text = await response.text();
    stage = "parse";
    // The reviver sees each string in the JSON. The pattern takes only scheme and host, and only
    // where FOLDER follows at once, so paths stay whole and links to elsewhere remain as they are.
    const { output, pageImages } = JSON.parse(text, (_, value) =>
      typeof value === "string" ? value.replace(siteOfSamples, webAppBaseUrl) : value,
    );
    const lesson = readLesson(output)?.lesson;
    // A file without a lesson, or with one that has no slides, fails too. `slides[0]!` below
    // relies on this.
    if (!lesson?.slides.length) throw failure();
    // An id that isn't listed in `samples` gets the title of its first slide.
    const title = samples().find(({ id }) => id === sampleId)?.title ?? lesson.slides[0]!.title;
    return { id: sampleId, title, lesson, pageImages: pageImages ?? {} };
  } catch (error) {
    const elapsedMs = Math.max(0, performance.now() - startedAt);
    // Anything can be thrown, even null. Object() makes an object of it, so reading the name can't
    // throw in turn.
    const { name = "" } = Object(error) as { name?: string };
    const errorType = ["Error", "TypeError", "SyntaxError", "AbortError"].includes(name) ? name : "unknown";
    const facts = { sampleId, stage, httpStatus, elapsedMs, errorType };
    addPersistedLog("interactive_onboarding_sample", "Load failed", facts);
    throw error;
  }
}

/** How likely a subject belongs to each area. Nothing is known of it where no model can be asked. */
async function classifyOnboardingSubject(topicTitle: string): Promise<Readonly<Record<string, number>>> {
  // A blank subject or a feature that is off costs no call. Both settings are read nonreactively,
  // so a computation around this doesn't run again when they change.
  if (!topicTitle.trim() || !Tracker.nonreactive(() => enableAIFeatures(AiFeature.LearnPDF))) return {};
  try {
    const { answers } = await runAIDecisionCallAsync({
      promptName: "learn_pdf_source_profile",
      feature: AiFeature.LearnPDF,
      args: {
        topicTitle,
        sourceText: `A student is studying for: ${topicTitle}`,
        languageSpec: Tracker.nonreactive(() => getLanguageSpecForConfiguredUserDataStoreLanguage()),
      },
      about: "no note",
    });
    return answers.subject_area?.probabilities ?? {};
  } catch (error) {
    if (!isIgnorableOnboardingError(error)) {
      const extra = { error: messageOf(error) };
      reportErrorToSentry("Interactive onboarding subject classification failed", { extra }, error);
    }
    // A failed call counts as knowing nothing: the samples still come, in their listed order.
    return {};
  }
}
