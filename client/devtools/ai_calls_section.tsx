import { type ReactElement, useEffect, useState } from "react";
import { type AiCallDebugRecord, aiCallRecords } from "#client/ai_calls/calls/call_records.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { toast } from "#client/ui/popups/toast.ts";
import { formatAiCallsAsText } from "./ai_call_text.ts";

/** What was asked of AI since the panel is open, with the answers. */
export function AiCallsView(): ReactElement {
  const records = aiCallRecords.useHook();
  if (records.length === 0) return <p>None since the panel was opened.</p>;
  return (
    <>
      <Button
        size="small"
        className="self-start"
        onClick={() =>
          void navigator.clipboard.writeText(formatAiCallsAsText(records)).then(() => toast.info("Copied"))
        }
      >
        Copy all
      </Button>
      {records.map((record) => (
        <details key={record.number}>
          <summary className="cursor-pointer">
            {record.promptName} · <Status record={record} />
          </summary>
          <pre className="mt-1 whitespace-pre-wrap text-xs [overflow-wrap:anywhere]">
            {formatAiCallsAsText([record])}
          </pre>
        </details>
      ))}
    </>
  );
}

function Status({ record: { fromCache, outcome, timestamp } }: { record: AiCallDebugRecord }): ReactElement {
  const [now, setNow] = useState(Date.now);
  const isPending = outcome.status === "in-flight";
  useEffect(() => {
    if (!isPending) return;
    const timer = setInterval(() => setNow(Date.now()), 1000);
    return () => clearInterval(timer);
  }, [isPending]);
  if (isPending) return <>In flight for {Math.max(0, Math.round((now - timestamp) / 1000))}s</>;
  if (outcome.status !== "error") return <>{fromCache ? "Cache hit" : outcome.status}</>;
  const { error, handledByCaller, retried } = outcome;
  return (
    <span className="text-(--danger)">
      {error.type} {retried ? "(retried)" : handledByCaller && "(handled by caller)"}
    </span>
  );
}
