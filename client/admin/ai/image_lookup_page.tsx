/*
 * Asks the backend for pictures that match a typed text and shows the best one, then all results,
 * then the raw reply. The reply is kept whole in the state and parsed on each render, so an answer
 * of another shape still appears in the viewer at the bottom.
 */
import { type ReactElement, useState } from "react";
import { z } from "zod";
import { type RpcReply, runRpcCallAsCurrentUser } from "#client/ai_calls/calls/procedures.ts";
import { AiFeature } from "#client/settings/ai_features.ts";
import { TextField } from "#client/ui/controls/text_field.tsx";
import { JsonViewer } from "#client/ui/display/json_viewer.tsx";
import { isSafeUrl } from "#client/ui/markdown/markdown_rules.ts";
import { optionalText, tolerantList } from "../answer_forms.ts";
import { AdminSection, AdminSectionButton } from "../cells/admin_sections.tsx";

/**
 * Data that does not fit gives an empty result instead of an error. The page relies on this, since
 * it also parses before there is any reply.
 */
const foundImages = z
  .object({ url: optionalText, allResults: tolerantList(z.object({ url: z.string() })) })
  .catch({ url: undefined, allResults: [] });

/** Which picture the backend finds for a text. */
export function AiImageLookup(): ReactElement {
  const [text, setText] = useState("");
  const [reply, setReply] = useState<RpcReply>();
  const lookUp = async () => {
    try {
      const body = { text, kind: "fast" };
      // Set only when the call returns. If it throws, the error goes to the console and the
      // previous reply stays on screen.
      setReply(
        await runRpcCallAsCurrentUser({ name: "getImageFromText", feature: AiFeature.AiTutor, body, about: "no note" }),
      );
    } catch (error) {
      console.error("Looking up an image failed", error);
    }
  };
  const found = foundImages.parse(reply?.data);
  return (
    <AdminSection>
      <div className="flex gap-2">
        <TextField aria-label="Text" value={text} onChange={setText} className="w-80" />
        <AdminSectionButton text="Lookup" disabled={text.trim() === ""} action={lookUp} />
      </div>
      {reply && (
        <>
          <h4 className="font-medium">Best:</h4>
          <FoundImage url={found.url} />
          <h4 className="font-medium">All:</h4>
          <div className="flex flex-wrap gap-3">
            {found.allResults.map(({ url }) => (
              <FoundImage key={url} url={url} />
            ))}
          </div>
          <JsonViewer src={reply} name="response" collapsed={2} />
        </>
      )}
    </AdminSection>
  );
}

function FoundImage({ url }: { url: string | undefined }): ReactElement {
  // A missing address and one that isSafeUrl turns down look the same, and for neither is an image
  // element made.
  if (!url || !isSafeUrl(url, true)) return <p className="zq-clr-content-tertiary">No image</p>;
  return <img src={url} alt="" title={url} className="max-h-52 max-w-80 rounded-sm border" />;
}
