/*
 * Shows texts that went to a model or came from it, as plain text, as a JSON tree or as Markdown,
 * with a button for copying. The system prompt is not passed in but loaded: opening its section
 * mounts the content, which asks the backend for the text and then shows it in the same viewer. A
 * failure to load travels as a value, so the content can tell loading, failed, empty and loaded
 * apart.
 */
import { type ReactElement, useState } from "react";
import { messageOf } from "#client/runtime/values/message_of.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { SegmentedControl } from "#client/ui/controls/segmented_control.tsx";
import { JsonViewer } from "#client/ui/display/json_viewer.tsx";
import { useAsync } from "#client/ui/hooks/use_async.ts";
import { ChevronDownIcon } from "#client/ui/icons/icons.ts";
import { ReplyView } from "#client/ui/markdown/reply_view.tsx";
import { parseIfJson } from "#libs/shared/http_request.ts";
import { adminPost } from "../requests.ts";
import { copyWithToast } from "./copying.tsx";

export type PayloadMode = "raw" | "tree" | "markdown";

interface PromptPipelinePayloadViewerProps {
  initialMode?: PayloadMode;
  text: string;
}

/** What went to a model or came from it. */
export function PromptPipelinePayloadViewer(props: PromptPipelinePayloadViewerProps): ReactElement {
  const { initialMode = "raw", text } = props;
  const [chosenMode, setMode] = useState(initialMode);
  // Undefined for anything but an object or a list, which also disables the JSON segment.
  const json = parseJsonContainer(text);
  // The choice itself is kept and only overruled for a text that has no tree. With "tree" chosen,
  // the text 42 is shown raw, and a later text {"a":1} is a tree again.
  const mode = chosenMode === "tree" && !json ? "raw" : chosenMode;
  return (
    <div className="flex min-w-0 flex-col items-start gap-2">
      <SegmentedControl<PayloadMode>
        theme="pill"
        compact
        aria-label="Shown as"
        segments={[
          { value: "raw", label: "Text" },
          { value: "tree", label: "JSON", disabled: !json },
          { value: "markdown", label: "Markdown" },
        ]}
        value={mode}
        onSelect={setMode}
      />
      <div className="max-h-[420px] w-full overflow-auto rounded-sm border zq-clr-background-secondary p-2.5">
        {mode === "raw" && <pre className="whitespace-pre-wrap break-words font-mono text-xs">{text}</pre>}
        {mode === "tree" && <JsonViewer src={json} collapsed={2} />}
        {mode === "markdown" && <ReplyView className="text-ui">{text}</ReplyView>}
      </div>
    </div>
  );
}

/** An object or a list. What else is JSON reads better as text. */
export function parseJsonContainer(text: string): object | undefined {
  const parsed: unknown = parseIfJson(text);
  // The check for null is needed because typeof null is "object" too.
  return typeof parsed === "object" && parsed !== null ? parsed : undefined;
}

/**
 * An empty text still gets its label and viewer, but no button, as there is nothing to copy.
 */
export function PayloadSection({
  label,
  ...viewer
}: PromptPipelinePayloadViewerProps & { label: string }): ReactElement {
  return (
    <section className="flex min-w-0 flex-col gap-2">
      <div className="flex items-center justify-between gap-2">
        <h4 className="font-medium text-ui">{label}</h4>
        {viewer.text !== "" && (
          <Button size="small" onClick={() => void copyWithToast(viewer.text)}>
            Copy
          </Button>
        )}
      </div>
      <PromptPipelinePayloadViewer {...viewer} />
    </section>
  );
}

interface SystemPromptProps {
  promptName: string;
  /** The arguments of the call, as JSON. They decide what some prompts say. */
  input: string;
}

/** The text is asked for when somebody opens it. */
export function SystemPromptSection(props: SystemPromptProps): ReactElement {
  // Closing unmounts the content, so each opening asks for the text again. The content is keyed by
  // the input, so new arguments start it afresh instead of leaving the old text up.
  const [isOpen, setOpen] = useState(false);
  return (
    <section className="flex flex-col gap-2">
      <button
        type="button"
        aria-expanded={isOpen}
        onClick={() => setOpen(!isOpen)}
        className="flex w-full items-center justify-between rounded-sm border px-2.5 py-1.5 font-medium text-ui hover:zq-clr-background-secondary"
      >
        System prompt
        <ChevronDownIcon size={16} className={`transition-transform ${isOpen ? "rotate-180" : ""}`} />
      </button>
      {isOpen && <SystemPromptContent key={props.input} {...props} />}
    </section>
  );
}

export function SystemPromptContent({ promptName, input }: SystemPromptProps): ReactElement {
  // Loads again when the prompt or its arguments change.
  const answer = useAsync(() => loadSystemPrompt(promptName, input), [promptName, input]);
  if (!answer) return <p className="zq-clr-content-tertiary">Loading…</p>;
  // Only the failed form has this key, so the check also tells the compiler that text exists
  // further down.
  if ("error" in answer) {
    return (
      <p role="alert" className="zq-clr-content-danger">
        {answer.error}
      </p>
    );
  }
  if (!answer.text) return <p className="zq-clr-content-tertiary">No system prompt for this step.</p>;
  return (
    <div className="flex flex-col items-start gap-2">
      <Button size="small" onClick={() => void copyWithToast(answer.text)}>
        Copy
      </Button>
      <PromptPipelinePayloadViewer text={answer.text} />
    </div>
  );
}

async function loadSystemPrompt(promptName: string, input: string): Promise<{ text: string } | { error: string }> {
  const payload = parseJsonContainer(input);
  try {
    // The endpoint is given an object in every case: a list such as [1], or an input that is not
    // JSON, is sent as {}. The prompt is then asked for without arguments instead of not at all.
    const body = { promptName, payload: Array.isArray(payload) ? {} : (payload ?? {}) };
    const answer = await adminPost("/ai/get_text_prompt", body);
    // An answer without a system prompt becomes an empty text, which is shown as a step that has
    // none and not as an error.
    return { text: typeof answer?.systemPrompt === "string" ? answer.systemPrompt : "" };
  } catch (error) {
    return { error: messageOf(error) };
  }
}
