/*
 * Turns a stored debug record of unknown shape into typed tracks of entries, and answers questions
 * about the prompt calls among them. Parsing comes first: groupAiDebugInfo yields the tracks,
 * promptCallsIn flattens them into calls, and the sums and the search for a failed call work on
 * that flat list. Many fields fall back to a default or to undefined instead of failing, so that
 * one odd value does not cost a whole entry.
 */
import { z } from "zod";
import type { AiUsage } from "#client/ai_calls/calls/ai_call.ts";
import { count, flag, optionalNumber, optionalText, tolerantList } from "../answer_forms.ts";

const text = z.string().catch("");

/** -1 stands for what the backend does not know. */
const known = z
  .number()
  .optional()
  .catch(undefined)
  .transform((value) => (value === -1 ? undefined : value));

/**
 * A truncation that does not fit this form becomes undefined: the call itself is kept and just
 * loses its notice.
 */
const truncation = z
  .object({
    strategy: text,
    args: tolerantList(z.string()),
    keptShare: count,
    inputEstimateBeforeTruncation: count,
    inputCap: count,
    inputEstimateAfterTruncation: count,
  })
  .optional()
  .catch(undefined);

const promptCall = z.object({
  type: z.literal("prompt_call"),
  promptName: z.string(),
  payload: z.record(z.string(), z.unknown()).catch({}),
  response: text,
  fullAiReasoning: optionalText,
  timestamp: optionalNumber,
  wasReadFromCache: flag,
  inputTruncation: truncation,
  /** It was made while nobody counted what the run costs. */
  hasPausedCostTracking: flag,
  extraInfo: z
    .object({
      isError: flag,
      systemTokens: known,
      inputTokens: known,
      outputTokens: known,
      systemCostInMillicents: known,
      inputCostInMillicents: known,
      outputCostInMillicents: known,
      costInMillicents: known,
      storedCostInMillicents: known,
    })
    .optional()
    .catch(undefined),
});
export type DebuggedPromptCall = z.output<typeof promptCall>;

const log = z.object({ type: z.literal("log"), title: text, logs: z.record(z.string(), z.unknown()).catch({}) });
const diff = z.object({
  type: z.literal("diff"),
  title: text,
  beforeAndAfter: z.object({ before: text, after: text }),
});
const anythingElse = z.looseObject({
  title: text,
  json: z.unknown().optional(),
  extraInfo: z.object({ isError: flag }).optional().catch(undefined),
});

/**
 * The first form that fits wins, so the loose one has to stand last; further up it would take
 * entries meant for the others. A prompt_call without a promptName fits none of the strict forms
 * and ends up as json, with its type overwritten and its other fields kept.
 */
const entry = z.union([
  promptCall,
  log,
  diff,
  anythingElse.transform((given) => ({ ...given, type: "json" as const })),
]);
export type DebugEntry = z.output<typeof entry>;

const tracks = tolerantList(z.object({ name: text, debugInfos: tolerantList(entry) }));
export type DebugTrack = z.output<typeof tracks>[number];

/** What a backend has kept of the calls of a longer work, side by side as they ran. */
export const groupAiDebugInfo = (record: unknown): DebugTrack[] => tracks.parse(record);

export const promptCallsIn = (shown: readonly DebugTrack[]): DebuggedPromptCall[] =>
  shown.flatMap(({ debugInfos }) => debugInfos.filter((each) => each.type === "prompt_call"));

/**
 * The larger figure wins and an unknown one counts as 0: 120 with a stored 300 gives 300, and a
 * call without extraInfo gives 0.
 */
export const costOf = ({ extraInfo }: DebuggedPromptCall): number =>
  Math.max(extraInfo?.costInMillicents ?? 0, extraInfo?.storedCostInMillicents ?? 0);

export function sumDebuggedCalls(calls: readonly DebuggedPromptCall[]) {
  // A call without extraInfo counts nowhere, while one with paused tracking adds to numPrompts but
  // not to the sums. Given a call that cost 300, a paused one of 500 and one without extraInfo,
  // numPrompts is 2 and costInMillicents is 300.
  const counted = calls.filter(({ extraInfo, hasPausedCostTracking }) => extraInfo && !hasPausedCostTracking);
  const sumOf = (read: (call: DebuggedPromptCall) => number | undefined) =>
    counted.reduce((sum, call) => sum + (read(call) ?? 0), 0);
  return {
    numPrompts: calls.filter(({ extraInfo }) => extraInfo).length,
    costInMillicents: sumOf(costOf),
    systemCostInMillicents: sumOf(({ extraInfo }) => extraInfo?.systemCostInMillicents),
    inputCostInMillicents: sumOf(({ extraInfo }) => extraInfo?.inputCostInMillicents),
    outputCostInMillicents: sumOf(({ extraInfo }) => extraInfo?.outputCostInMillicents),
    systemTokens: sumOf(({ extraInfo }) => extraInfo?.systemTokens),
    inputTokens: sumOf(({ extraInfo }) => extraInfo?.inputTokens),
    outputTokens: sumOf(({ extraInfo }) => extraInfo?.outputTokens),
  };
}

type Truncation = NonNullable<AiUsage["inputTruncation"]>;

/** Which part of a prompt's input the model never saw. */
export function truncationText({ strategy, args, keptShare, ...tokens }: Truncation): string {
  const names = args.join(", ");
  // The share is a fraction of 1: 0.256 reads as 26%.
  const percent = Math.round(keptShare * 100);
  // Any strategy but the two named here is worded as a cut in the middle.
  const what =
    strategy === "truncate_end"
      ? `The end of ${names} was cut off; the first ${percent}% was kept.`
      : strategy === "truncate_start"
        ? `The start of ${names} was cut off; the last ${percent}% was kept.`
        : `The middle of ${names} was cut out; ${percent}% was kept, split between the start and the end.`;
  const [before, cap, after] = [
    tokens.inputEstimateBeforeTruncation,
    tokens.inputCap,
    tokens.inputEstimateAfterTruncation,
  ].map((value) => value.toLocaleString("en"));
  return `${what} The input was about ${before} tokens, over the cap of ${cap}, so the server sent about ${after}. The model did not see the rest, and the parameters shown here are the uncut ones.`;
}

const FAILED_PROMPT = /<PromptToDelete>(.*?)<\/PromptToDelete>/s;

/** The call after which a run failed: the last one of the prompt that the failure names, or the last of all. */
export function failedPromptCall(
  record: unknown,
  latestError: string,
): { promptName: string | undefined; call: DebuggedPromptCall | undefined } {
  // The text between the first pair of tags, even across line breaks, or undefined where there are
  // none.
  const promptName = FAILED_PROMPT.exec(latestError)?.[1];
  const calls = promptCallsIn(groupAiDebugInfo(record));
  const isNamed = promptName !== undefined && promptName !== "undefined";
  // Without a usable name, and the literal word "undefined" is not one, every call matches and the
  // last is taken. A name that no call bears gives no call rather than one of another prompt. Last
  // means last in the order of the tracks, not by timestamp.
  return { promptName, call: calls.findLast((call) => !isNamed || call.promptName === promptName) };
}
