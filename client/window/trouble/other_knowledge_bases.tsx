import type { ReactElement } from "react";
import { translate } from "#client/runtime/translate.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { beginAnewWith, knownKnowledgeBases } from "../open_knowledge_base.ts";

/** Ways on while the present one cannot be used. It is left as it is. */
export function OtherKnowledgeBases(): ReactElement | null {
  const known = knownKnowledgeBases();
  const others = known.filter(({ _id }) => _id !== currentKnowledgeBaseId());
  // Without the settings nobody knows them, and a new one could not be listed.
  if (known.length === others.length) return null;
  return (
    <div className="mt-8 flex flex-wrap justify-center gap-2">
      {others.map(({ _id, name = _id }) => (
        <Button key={_id} kind="quiet" size="small" onClick={() => beginAnewWith(_id)}>
          {translate("Open {{name}}", { name })}
        </Button>
      ))}
      <Button kind="quiet" size="small" onClick={() => beginAnewWith()}>
        {translate("New knowledge base")}
      </Button>
    </div>
  );
}
