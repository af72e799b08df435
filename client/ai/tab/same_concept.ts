import { AiPromptBucket } from "#client/ai_calls/calls/ai_call.ts";
import { type AiCallError, isReportableAiCallError } from "#client/ai_calls/calls/ai_call_error.ts";
import { runAIPromptCallAsync } from "#client/ai_calls/calls/prompt_runner.ts";
import { makeTabCompletionErrorHandlers } from "#client/ai_calls/calls/tab_completion_errors.ts";
import { reportErrorToSentry } from "#client/diagnostics/error_reporter.ts";
import { writeAllEdits } from "#client/editor/outline/notes/write_queue.ts";
import { getActiveOrFirstHierarchyEditorTree } from "#client/editor/outline/outlines_on_screen.ts";
import { sharedName } from "#client/model/zib/shared_text.ts";
import { findConceptsWithMatchingKey } from "#client/model/zib/zib_by_key.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { ZibType } from "#client/records/stored_codes.ts";
import { PromiseMap } from "#client/runtime/waiting/promise_map.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";

const promptName = "standardize_concept_name";
const LONGEST_NAME = 800;

/** By the name as it was written: nobody pays twice for one. */
const standardNames = new PromiseMap<string, string>();

/** The concept that people have already, by this name or by another one for the same. Nothing for a note that is no concept. */
export async function findSameConcept(zibId: string): Promise<ZibObject | undefined> {
  await writeAllEdits();
  const zib = await getZibCollection(currentKnowledgeBaseId()).findOneAsync(zibId);
  const name = zib?.getKeyAsString().trim();
  const toldName = zib && sharedName(zib).trim();
  if (!zib || !name || name.length > LONGEST_NAME || zib.type !== ZibType.CONCEPT) return undefined;
  const findNamed = async (name: string) => {
    const named = await findConceptsWithMatchingKey(zib.owner, name);
    const others = named.filter((other) => other._id !== zibId && other.parent !== zibId);
    return others.find(({ value }) => value?.length) ?? others[0];
  };
  const found = await findNamed(name);
  // A part of its name is that of something else.
  return found || toldName !== name ? found : findNamed(await generateNormalizedConceptName(name, zib));
}

/** Without what has nothing to do with the concept: an article, the plural. */
function generateNormalizedConceptName(concept: string, zib: ZibObject): Promise<string> {
  return standardNames.getOrAsk(concept, async () => {
    const { output } = await runAIPromptCallAsync({
      promptName,
      promptVersion: 1,
      args: { concept },
      aiArea: "TabCompletion",
      bucket: AiPromptBucket.TAB_COMPLETION,
      about: [zib],
      // Nobody has asked for it.
      errorHandlers: makeTabCompletionErrorHandlers(promptName, () => false),
      onErrorHandled: reportConceptNameFailure,
    });
    return output.trim() || concept;
  });
}

function reportConceptNameFailure(error: AiCallError): void {
  if (!isReportableAiCallError(error)) return;
  reportErrorToSentry(`Tab-completion could not standardize a concept name: ${error.type}`, {
    tags: { promptName, aiErrorType: error.type },
    extra: { error: error.error },
    fingerprint: ["tab-completion-concept-name-failed", error.type],
  });
}

/** The concept stays where it is and is shown in place of the line, whose name it answers to from now on. The caret goes on there. */
export async function mergeIntoConcept(zibId: string, concept: ZibObject): Promise<void> {
  const outline = getActiveOrFirstHierarchyEditorTree()?.controller;
  await writeAllEdits();
  const zib = await getZibCollection(currentKnowledgeBaseId()).findOneAsync(zibId);
  const parent = await zib?.parentZibAsync();
  if (!zib) return;
  const portal = await concept.mergeAndSetAlias(zib, { askAboutValues: false, portalId: parent?._id });
  await outline?.sync.whenDone();
  const shown = portal && outline?.tree.getNodeForZibAndPortal(concept._id, portal._id);
  const [line] = shown ? [shown] : (outline?.tree.nodesOf(concept._id) ?? []);
  if (line) outline?.focus.focusOn(line);
}
