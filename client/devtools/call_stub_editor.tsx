/*
 * Shows a popup form that turns a recorded AI call into a stub in `aiCallStubs`. The answer and
 * the parameters to match are both edited as text, and the parameters are parsed again on each
 * render, so the error and the button follow the typing. Applying swaps out the stub this form
 * made before, so one open form keeps at most one stub in the list.
 */
import { type ReactElement, useState } from "react";
import type { AiCallDebugRecord } from "#client/ai_calls/calls/call_records.ts";
import { type AiCallStub, ANY_VALUE, aiCallStubs } from "#client/ai_calls/calls/call_stubs.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { TextArea } from "#client/ui/controls/text_field.tsx";
import { setPopupContent } from "#client/ui/popups/popup_hosts.ts";

/** Turns a call into an answer for later ones. */
export function openStubEditor(call: AiCallDebugRecord): void {
  setPopupContent(<StubEditor call={call} />, { title: `Stub for ${call.promptName}`, "data-test": "ai-call-stub" });
}

/**
 * `JSON.stringify` returns undefined for undefined, and the text area needs a string.
 */
const jsonOf = (value: unknown) => JSON.stringify(value, null, 2) ?? "";

function StubEditor({ call: { payload, promptName, response: answer } }: { call: AiCallDebugRecord }): ReactElement {
  // One quote is cut from each end of a string answer, so `"yes"` is edited as `yes`; quotes
  // further inside stay.
  const [response, setResponse] = useState(() =>
    typeof answer === "string" ? answer.replace(/^"|"$/g, "") : jsonOf(answer),
  );
  const [matcher, setMatcher] = useState(() =>
    jsonOf(Object.fromEntries(Object.keys(payload).map((key) => [key, ANY_VALUE]))),
  );
  const [made, setMade] = useState<{ stub: AiCallStub; matcher: string }>();
  const params = readParams(matcher);
  // Compared by identity: once the stub is gone from the list, the button offers "Create stub"
  // again.
  const isMade = aiCallStubs.useHook().some((stub) => stub === made?.stub);
  const hasChanges = !isMade || response !== made?.stub.response || matcher !== made.matcher;
  const apply = () => {
    if (!params) return;
    const stub = { promptName, params, response };
    const others = aiCallStubs.getNonReactive().filter((other) => other !== made?.stub);
    aiCallStubs.set([...others, stub]);
    setMade({ stub, matcher });
  };
  return (
    <div className="flex flex-col gap-3">
      <TextArea label="Response" rows={8} value={response} onChange={setResponse} />
      <TextArea
        label="For calls with these parameters"
        hint={`"${ANY_VALUE}" stands for any value.`}
        error={params ? undefined : "This is no JSON object."}
        rows={6}
        value={matcher}
        onChange={setMatcher}
      />
      <Button kind="primary" className="self-end" disabled={!hasChanges || !params} onClick={apply}>
        {isMade ? "Update stub" : "Create stub"}
      </Button>
    </div>
  );
}

function readParams(text: string): Record<string, unknown> | undefined {
  try {
    const params: unknown = JSON.parse(text);
    // `typeof null` is "object" too, so null has to fall out before the type check.
    return params && typeof params === "object" && !Array.isArray(params) ? { ...params } : undefined;
  } catch {
    return undefined;
  }
}
