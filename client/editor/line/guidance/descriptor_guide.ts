import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import { ZibType } from "#client/records/stored_codes.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { isTaskCompleted, recordUsage } from "#client/settings/usage/record_usage.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { itemLength } from "../items/items.ts";
import type { LineEditor } from "../line_editor.ts";
import type { LineEditorPlugin } from "../line_inputs.ts";

const LEARNT = "createConceptDescriptor";

/** Shows the steps to a descriptor card while the caret is in a descriptor, until the user has written one with an answer. */
export function descriptorGuide(line: LineEditor): LineEditorPlugin {
  const zibId = line.inputs.contextZibId;
  if (!zibId || line.inputs.readOnly || Tracker.nonreactive(() => isTaskCompleted(LEARNT))) return {};
  let hide: (() => void) | undefined;
  const watching = Tracker.nonreactive(() =>
    Tracker.autorun(() => {
      const zib = getZibCollection(currentKnowledgeBaseId()).findOne(zibId);
      // Values of properties are descriptors, too: whoever fills in a table makes no card.
      if (zib?.type !== ZibType.DESCRIPTOR || zib.getSlotThisRepresentsId()) return close();
      void import("./descriptor_card_guidance.tsx").then(({ showDescriptorCardGuidance }) => {
        if (!line.isDisposed && line.view.hasNativeFocus) hide = showDescriptorCardGuidance(zib);
      });
    }, "descriptorGuide"),
  );
  function close(): void {
    hide?.();
    hide = undefined;
  }
  return {
    onBlur() {
      if (hide && hasAnswer(line)) void recordUsage(LEARNT);
      watching.stop();
      close();
    },
  };
}

function hasAnswer({ core }: LineEditor): boolean {
  const delimiter = core.delimiterPath;
  return delimiter >= 0 && core.text.slice(delimiter + 1).some((item) => itemLength(item) > 0);
}
