/*
 * Lists the recorded AI calls in a developer panel, each with a live state and its full text,
 * along with the stubs that are set. Calls and stubs live in shared reactive stores, so the views
 * follow changes made elsewhere, such as prompt text that `addSentMessages` adds later. Opening a
 * call in the console and fetching its messages are offered only to users who have both admin
 * rights.
 */
import { type ReactElement, useEffect, useState } from "react";
import { type AiCallDebugRecord, addToAiCallRecord, aiCallRecords } from "#client/ai_calls/calls/call_records.ts";
import { aiCallStubs } from "#client/ai_calls/calls/call_stubs.ts";
import { messageOf } from "#client/runtime/values/message_of.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { hasRight } from "#client/settings/account/accounts.ts";
import { callServerApi } from "#client/storage/backend/backend_request.ts";
import { Button, IconButton } from "#client/ui/controls/button.tsx";
import { CloseIcon } from "#client/ui/icons/icons.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { describeCall, formatAiCallsAsText } from "./ai_call_text.ts";
import { openStubEditor } from "./call_stub_editor.tsx";
import { pageInside } from "./needs.ts";

/** What was asked of AI since the panel is open, with the answers. */
export function AiCallsView(): ReactElement {
  const records = aiCallRecords.useHook();
  return (
    <>
      <Stubs />
      {records.length === 0 && <p>None since the panel was opened.</p>}
      {records.length > 0 && (
        <Button
          size="small"
          className="self-start"
          onClick={() =>
            void navigator.clipboard.writeText(formatAiCallsAsText(records)).then(() => toast.info("Copied"))
          }
        >
          Copy all
        </Button>
      )}
      {records.map((record) => (
        <details key={record.number}>
          <summary className="cursor-pointer">
            {record.promptName} · <Status record={record} />
          </summary>
          <Button size="small" className="mt-1" onClick={() => openStubEditor(record)}>
            Stub…
          </Button>
          {hasRight("ADMIN_AI") && hasRight("ADMIN_AI_PROMPT_TEXT") && (
            <>
              <Button size="small" className="ms-1 mt-1" onClick={() => void pageInside().openInAiConsole?.(record)}>
                Open in console
              </Button>
              {record.promptText === undefined && (
                <Button size="small" className="ms-1 mt-1" onClick={() => void addSentMessages(record)}>
                  Sent messages
                </Button>
              )}
            </>
          )}
          <pre className="mt-1 whitespace-pre-wrap text-xs [overflow-wrap:anywhere]">
            {formatAiCallsAsText([record])}
          </pre>
        </details>
      ))}
    </>
  );
}

/**
 * Fetches on demand what the record lacks, using the call's prompt name and payload. Once
 * `promptText` is set, the button that led here goes away and the text appears under "Input
 * Messages".
 */
async function addSentMessages({ number, payload, promptName }: AiCallDebugRecord): Promise<void> {
  try {
    const data = { promptName, payload };
    const sent = await callServerApi<Record<string, unknown>>("/ai/get_text_prompt", { method: "POST", data });
    // Text is kept as it is and other values become indented JSON. A missing field stays
    // undefined, and the filter below removes it, so no empty gap is joined in.
    const texts = [sent.prompt, sent.payload].map((text) =>
      typeof text === "string" ? text : JSON.stringify(text, null, 2),
    );
    // The record is named by its number, as its place in the list may have changed during the
    // request. If both fields were missing, an empty string is stored, which still hides the
    // button.
    addToAiCallRecord(number, { promptText: texts.filter(Boolean).join("\n\n") });
  } catch (error) {
    // The record stays as it was, so the button remains and the request can be tried again.
    toast.error(messageOf(error));
  }
}

function Stubs(): ReactElement | null {
  const stubs = aiCallStubs.useHook();
  if (stubs.length === 0) return null;
  // A stub is removed by identity, so of two with the same name and parameters only the pressed
  // one goes. The list is read again at the press, which keeps stubs added since this render.
  return (
    <div>
      <b>Stubs, until the page is loaded again</b>
      {stubs.map((stub, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: a line has no state
        <div key={index} className="flex items-center gap-1">
          <span className="min-w-0 flex-1 truncate">
            {stub.promptName} {JSON.stringify(stub.params)}
          </span>
          <IconButton
            size="small"
            icon={CloseIcon}
            label="Remove the stub"
            onClick={() => aiCallStubs.set(aiCallStubs.getNonReactive().filter((other) => other !== stub))}
          />
        </div>
      ))}
    </div>
  );
}

/**
 * Has its own state so that a tick redraws only this short text and not the whole list with its
 * reports.
 */
function Status({ record }: { record: AiCallDebugRecord }): ReactElement {
  const { outcome } = record;
  // The value is not read: setting a new one only makes React render again, and the text then
  // takes the time from `currentTimeMs`.
  const [, setNow] = useState(0);
  const isPending = outcome.status === "in-flight" || outcome.status === "waiting-to-retry";
  useEffect(() => {
    // Only states that count seconds need a tick. When the call settles, `isPending` turns false
    // and the cleanup stops the interval.
    if (!isPending) return;
    const timer = setInterval(() => setNow(Date.now()), 1000);
    return () => clearInterval(timer);
  }, [isPending]);
  const text = describeCall(record, currentTimeMs());
  // Only errors get the danger colour and the error's type, placed after the text, as in "Error
  // (retried): " and then the type.
  if (outcome.status !== "error") return <>{text}</>;
  return (
    <span className="text-(--danger)">
      {text}: {outcome.error.type}
    </span>
  );
}
