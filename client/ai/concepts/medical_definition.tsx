/*
 * Shows the encyclopedia's definition of a term in a tab. An effect starts the request whenever
 * the term or its text changes; the definition comes from the server and is then weighed by an AI
 * decision against the text around the term. The outcome lands in one piece of state that chooses
 * between a loading bar, a line saying nothing was found, and the article.
 */
import { type ReactElement, useEffect, useState } from "react";
import { z } from "zod";
import { runAIDecisionCallAsync } from "#client/ai_calls/calls/decisions.ts";
import { type AboutNotes, isAnyPrivate, untilPrivacyIsKnown } from "#client/ai_calls/calls/may_use_ai.ts";
import { translate } from "#client/runtime/translate.ts";
import { AiFeature } from "#client/settings/ai_features.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { callServerApi } from "#client/storage/backend/backend_request.ts";
import { SkeletonLoadingBar } from "#client/ui/controls/skeleton.tsx";
import { SanitizedMarkdownView } from "#client/ui/markdown/sanitized_markdown_view.tsx";

/**
 * The server may answer null for a term without a definition. Loose objects let further fields
 * through.
 */
const definitionReply = z
  .looseObject({
    id: z.string(),
    title: z.string(),
    description: z.string().nullish(),
    media: z.array(z.looseObject({ url: z.string().optional(), title: z.string().optional() })).nullish(),
  })
  .nullable();
type MedicalVendorDefinition = NonNullable<z.infer<typeof definitionReply>>;

const CHECK_LIMIT_MS = 2000;
const LEAST_PROBABILITY = 0.5;

/**
 * What the medical encyclopedia says of a term. Many of them have several meanings: a definition that clearly doesn't belong to the text is
 * left out, and one that nobody could check in time is shown.
 */
async function fetchMedicalVendorDefinition(
  concept: string,
  context: string,
  about: AboutNotes,
  signal: AbortSignal,
): Promise<MedicalVendorDefinition | undefined> {
  // This has to come before the question below, and both before the first request, which carries
  // the term.
  await untilPrivacyIsKnown(about);
  // The term itself is a word of the note.
  if (isAnyPrivate(about)) return undefined;
  const options = { method: "POST" as const, data: { concept }, schema: definitionReply, signal };
  const definition = await callServerApi("/amboss/get-definition", options);
  // Without any text around the term there is nothing to compare, so the definition is shown
  // unchecked.
  if (!definition || !context.trim()) return definition ?? undefined;
  // The time limit covers this check alone, not the request for the definition. Closing the tab
  // ends both.
  const call = {
    promptName: "amboss_definition_matches_context",
    feature: AiFeature.ExplainPopup,
    args: {
      term: concept,
      context,
      definitionTitle: definition.title,
      definitionDescription: definition.description ?? "",
    },
    about,
    signal: AbortSignal.any([signal, AbortSignal.timeout(CHECK_LIMIT_MS)]),
  };
  // A check that fails or runs out of time leaves no decision and counts as 1, so the definition
  // stays. An answer of 0.5 keeps it too, 0.3 drops it.
  const decision = await runAIDecisionCallAsync(call).catch(() => undefined);
  return (decision?.answers.matchesContext?.noul ?? 1) >= LEAST_PROBABILITY ? definition : undefined;
}

interface MedicalVendorDefinitionTabProps {
  term: string;
  contextText: string;
  about: AboutNotes;
}

export function MedicalVendorDefinitionTab({
  term,
  contextText,
  about,
}: MedicalVendorDefinitionTabProps): ReactElement {
  // Undefined while loading, an empty object when nothing was found or the request failed.
  const [found, setFound] = useState<{ definition?: MedicalVendorDefinition }>();
  // biome-ignore lint/correctness/useExhaustiveDependencies: the list is made anew at each render
  useEffect(() => {
    // Each run has its own controller. The cleanup aborts it, and a reply that still arrives for
    // an earlier term is dropped instead of replacing the newer one.
    const closing = new AbortController();
    const { signal } = closing;
    setFound(undefined);
    fetchMedicalVendorDefinition(term, contextText, about, signal).then(
      (definition) => signal.aborted || setFound({ definition }),
      () => signal.aborted || setFound({}),
    );
    return () => closing.abort();
  }, [term, contextText]);
  const definition = found?.definition;
  const id = definition?.id;
  // Tied to the id, so that further renders of the same definition are not counted again.
  useEffect(() => {
    if (id) void recordUsage("ViewedAmbossTab");
  }, [id]);
  if (!found) return <SkeletonLoadingBar />;
  if (!definition) return <p className="zq-clr-content-secondary">{translate("Cannot find data")}</p>;
  const pictures = (definition.media ?? []).flatMap(({ url, title }) => (url ? [{ url, title }] : []));
  return (
    <article className="flex flex-col gap-2">
      <h3 className="font-semibold">{definition.title}</h3>
      {definition.description && <SanitizedMarkdownView>{definition.description}</SanitizedMarkdownView>}
      {pictures.map(({ url, title }) => (
        <img key={url} src={url} alt={title ?? definition.title} referrerPolicy="no-referrer" className="rounded-sm" />
      ))}
    </article>
  );
}
