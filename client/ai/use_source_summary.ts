/*
 * Gives a component the view of the summary of the open source. One effect asks the service, once
 * for each source, whether a summary is to come unasked; another starts the writing when one is
 * wanted and stops it when the source changes. What a run reports goes into a single state that
 * carries its source id, and the view is derived from it at each render, so a run of another
 * source is never shown. Rules learnt about sources are kept by id for as long as the component
 * lives.
 */
import { useEffect, useRef, useState } from "react";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { translate } from "#client/runtime/translate.ts";
import type { AiFeature } from "#client/settings/ai_features.ts";
import { useAsync } from "#client/ui/hooks/use_async.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { type SourceSentences, type SourceSummary, sourceSummaries } from "./needs.ts";

export type SourceSummaryInitState =
  /** There is nothing to summarise. */
  | "NoPdf"
  | "NoSourceText"
  | "Loading"
  /** It is shown, or still comes. */
  | "Success"
  | "Error"
  | "TranscriptFetchFailed"
  | "TranscriptNotAvailable"
  | "TranscriptTooLong"
  | "AudioStillRecording";

export interface SourceSummaryView {
  /** Nothing after a failure. */
  fullOutline?: string;
  fullOutlineDone: boolean;
  headers?: readonly string[];
  language?: string;
  outputTokens?: number;
  maxOutputTokens?: number;
  sentences: SourceSentences;
  initState: SourceSummaryInitState;
  /** Why it failed. */
  failureCode?: string;
  shouldGenerateSummary: boolean;
  sourceZib?: ZibObject;
  /** A scanned PDF. */
  hasNoTextLayer: boolean;
  disabledSummaryAiFeature?: AiFeature;
}

const NOT_ALLOWED = "summary-not-allowed";
const stateByCode: Readonly<Record<string, SourceSummaryInitState | undefined>> = {
  transcript_fetch_failed: "TranscriptFetchFailed",
  transcript_not_found: "TranscriptNotAvailable",
  captions_too_long: "TranscriptTooLong",
  "input-length": "TranscriptTooLong",
  "audio-still-recording": "AudioStillRecording",
  "source-text-not-available": "NoSourceText",
};

interface Run {
  sourceId: string;
  summary?: SourceSummary;
  /** Why it failed. */
  code?: string;
  isDone: boolean;
  /** Whose summary it is. Another one comes from another device, and is shown then. */
  cachedHash?: string | number;
}

/** The summary of the source that is open: starts it where it is wanted, and follows it while it is written. */
export function useSourceSummary(): SourceSummaryView {
  const source = useReactive(() => sourceSummaries().openSource(), [], "openSource");
  const { zib, cachedHash, disabledFeature, isRecording = false, isRequested = false } = source ?? {};
  const sourceId = zib?._id;
  const hasNoTextLayer = useReactive(
    () =>
      zib?.getPowerupProperty(BuiltInPowerupCode.UploadedFile, PowerupSlotCodes.UploadedFile.HasNoTextLayer) === "true",
    [zib],
    "hasNoTextLayer",
  );
  const [run, setRun] = useState<Run>();
  /** Sources that get a summary without being asked for, and those for which there may be none. */
  const [rules, setRules] = useState<Readonly<Record<string, boolean>>>({});
  // After a change of source the state still holds the old run until the effect clears it. This
  // check hides it in the meantime.
  const own = run?.sourceId === sourceId ? run : undefined;
  // A request wins, then a rule for this source, then whether a summary is stored. The ?? matters:
  // a rule of false has to hold even where there is a cachedHash.
  const isWanted = isRequested || (sourceId !== undefined && (rules[sourceId] ?? cachedHash !== undefined));
  const shouldRun = isWanted && !hasNoTextLayer && !disabledFeature;
  const newerHash = useRef<string | number>(undefined);
  // Set during the render, so the effect below sees the new value among its dependencies at once.
  // With a finished run of hash 1 and a source that now has 2, the ref becomes 2 and a run starts.
  // When that one ends with 2, the two are equal and the ref rests. Unfinished and failed runs are
  // left out, so a hash that is stored midway restarts nothing.
  if (own?.isDone && !own.code && cachedHash !== undefined && cachedHash !== own.cachedHash)
    newerHash.current = cachedHash;
  const latestRun = useRef(0);

  // A model may have to read the whole source for that.
  const areCited = isWanted || cachedHash !== undefined;
  // The result carries the id it was fetched for, so that the view can tell sentences of a source
  // just left from those of the open one. After a failure the sentences are undefined, and the
  // view falls back to the empty ones.
  const sentences = useAsync(
    async () => ({
      sourceId,
      sentences:
        zib &&
        (await sourceSummaries()
          .sentencesOf(zib, { areCited })
          .catch(() => undefined)),
    }),
    [sourceId, areCited],
  );

  // biome-ignore lint/correctness/useExhaustiveDependencies: once for each source
  useEffect(() => {
    // With a stored summary there is nothing to find out: the hash alone makes it wanted, unless a
    // rule says otherwise.
    if (!zib || cachedHash !== undefined) return;
    let isOpen = true;
    void sourceSummaries()
      .shouldGenerate(zib)
      .then(
        (isGenerated) => {
          // The answer may come after the source was left; it must then neither set a rule nor
          // request anything.
          if (!isOpen || !isGenerated) return;
          setRules((before) => ({ ...before, [zib._id]: true }));
          sourceSummaries().request(zib._id);
        },
        (error) => console.warn("Whether there is to be a summary could not be found out", error),
      );
    return () => {
      isOpen = false;
    };
  }, [sourceId]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: what a run stores itself must not start it anew
  useEffect(() => {
    if (!zib || !shouldRun || isRecording) return;
    const number = ++latestRun.current;
    const stop = new AbortController();
    const show = (changes: Partial<Run>) => {
      // A run that was stopped or overtaken may still report; what it says is dropped here, so
      // write() need not fall silent on abort.
      if (number === latestRun.current && !stop.signal.aborted) {
        // Merges into what the run has so far. A call that does not say isDone sets it back to
        // false.
        setRun((before) => ({ ...before, sourceId: zib._id, isDone: false, ...changes }));
      }
    };
    // Has to come before the first report. Otherwise show() would merge into the earlier run, and
    // its failure code would keep the view in an error state while the new summary arrives.
    setRun(undefined);
    void sourceSummaries()
      .write(zib, {
        signal: stop.signal,
        onPartial: (summary) => show({ summary }),
        onRegeneratingWithoutHeadings() {
          toast.info(
            translate(
              "This document's built-in table of contents doesn't match its content, so we're regenerating the summary without it.",
            ),
          );
        },
      })
      .then(
        ({ cachedHash, ...summary }) => show({ summary, cachedHash, isDone: true }),
        (error: { code?: string }) => {
          // Reads the code without a check, so write() has to reject with an object. One without a
          // code counts as “unknown”, which the view shows as “Error”.
          if (error.code !== NOT_ALLOWED)
            return show({ summary: undefined, code: error.code ?? "unknown", isDone: true });
          // Who has asked for it keeps what has come.
          if (isRequested) return;
          show({ summary: undefined });
          // Makes isWanted false, even with a stored hash, so that this effect is cleaned up and
          // no run follows until the source is requested.
          setRules((before) => ({ ...before, [zib._id]: false }));
        },
      );
    return () => stop.abort();
  }, [sourceId, shouldRun, isRecording, newerHash.current]);

  // Outline and headers are shown while they grow; the remaining fields are spread into the view
  // only after a successful end.
  const { outline, headers, ...finished } = own?.summary ?? {};
  // A failed run has isDone set as well, so the code has to be looked at too.
  const isDone = own?.isDone === true && own.code === undefined;
  return {
    fullOutline: outline,
    headers,
    ...(isDone && finished),
    fullOutlineDone: isDone,
    sentences: (sentences?.sourceId === sourceId && sentences?.sentences) || noSentences,
    initState: stateOf(own, { isRecording, hasNoTextLayer }),
    failureCode: own?.code,
    shouldGenerateSummary: isWanted,
    sourceZib: zib,
    hasNoTextLayer,
    disabledSummaryAiFeature: disabledFeature,
  };
}

/**
 * One shared object, so that the fallback keeps its identity from render to render.
 */
const noSentences: SourceSentences = { sentencesByNumber: [], textWithSentenceNumbers: "" };

function stateOf(
  run: Run | undefined,
  source: { isRecording: boolean; hasNoTextLayer: boolean },
): SourceSummaryInitState {
  if (source.isRecording) return "AudioStillRecording";
  // A missing text layer counts only while there is no run; otherwise the run's own outcome is
  // told.
  if (source.hasNoTextLayer && !run) return "NoSourceText";
  // “Success” is also the answer before anything has come. Only fullOutlineDone tells that the
  // summary is complete.
  return run?.code ? (stateByCode[run.code] ?? "Error") : "Success";
}
