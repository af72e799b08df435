/*
 * Renders the editors for what the console sends: the prompt with its messages and images, and the
 * settings of each model asked. The editors are controlled: every edit builds a new object from
 * the props and passes it up through `onChange`, from part to message to prompt. Local state is
 * limited to what the parent need not know, such as a number half typed or an enlarged picture.
 * The list of models is built once, when the module loads, and serves both the selects and the
 * making of new configs.
 */
import { type ClipboardEvent, type ReactElement, type ReactNode, useRef, useState } from "react";
import { aiModelCatalogue } from "#client/ai_calls/models/model_choice.ts";
import { toDataUrl } from "#client/runtime/values/data_url.ts";
import { Button, IconButton } from "#client/ui/controls/button.tsx";
import { Checkbox } from "#client/ui/controls/checkbox.tsx";
import { FileInput } from "#client/ui/controls/file_input.tsx";
import { Select } from "#client/ui/controls/select.tsx";
import { TextArea } from "#client/ui/controls/text_field.tsx";
import { CloseIcon } from "#client/ui/icons/icons.ts";
import { isSafeUrl } from "#client/ui/markdown/markdown_rules.ts";
import { Dialog } from "#client/ui/popups/dialog.tsx";
import { Env } from "#libs/shared/env.ts";
import { formatCount } from "../cells/percents.ts";
import {
  type ConsoleMessage,
  type ConsolePrompt,
  imageAddressOf,
  type MessagePart,
  type ModelConfig,
  toKilobytes,
} from "./console_runs.ts";
import { parseJsonContainer } from "./payloads.tsx";

/** With the detail at its right, such as a count. */
export function ConsoleSectionLabel({ children, detail }: { children: ReactNode; detail?: ReactNode }): ReactElement {
  // The detail is compared with undefined, not tested for truth, so that a count of 0 would still
  // be shown.
  return (
    <div className="flex items-baseline justify-between gap-2 text-xs">
      <span className="font-medium uppercase tracking-wide zq-clr-content-secondary">{children}</span>
      {detail !== undefined && <span className="zq-clr-content-tertiary tabular-nums">{detail}</span>}
    </div>
  );
}

interface PromptEditorProps {
  prompt: ConsolePrompt;
  onChange(prompt: ConsolePrompt): void;
}

/**
 * Keeps no copy of the prompt, so what is shown changes only when the parent passes a new one. A
 * message gets its remove button only while there is more than one, so the last cannot be removed
 * here.
 */
export function PromptEditor({ prompt, onChange }: PromptEditorProps): ReactElement {
  const { systemPrompt, messages, responseSchema, googleSearchGrounding } = prompt;
  // This only marks the field. The text goes to `onChange` either way, so JSON that is half typed
  // is not lost.
  const isSchemaBroken = responseSchema.trim() !== "" && !parseJsonContainer(responseSchema);
  // Callers pass arrays made by `with`, `toSpliced` or spreading, which copy. The messages in the
  // props are not mutated, and React sees a new reference.
  const setMessages = (changed: readonly ConsoleMessage[]) => onChange({ ...prompt, messages: changed });
  return (
    <div className="flex flex-col gap-4">
      <div className="flex flex-col gap-1.5">
        <ConsoleSectionLabel detail={`${formatCount(systemPrompt.length)} characters`}>
          System prompt
        </ConsoleSectionLabel>
        <TextArea
          aria-label="System prompt"
          rows={3}
          value={systemPrompt}
          onChange={(changed) => onChange({ ...prompt, systemPrompt: changed })}
          className="font-mono"
        />
      </div>
      {messages.map((message, i) => (
        <MessageEditor
          // biome-ignore lint/suspicious/noArrayIndexKey: messages have no other name than their place
          key={i}
          message={message}
          onChange={(changed) => setMessages(messages.with(i, changed))}
          onRemove={messages.length > 1 ? () => setMessages(messages.toSpliced(i, 1)) : undefined}
        />
      ))}
      <Button
        size="small"
        className="self-start"
        onClick={() => {
          // Roles alternate by default: after a user message comes an assistant one. After an
          // assistant message, or with no messages at all, the new one is the user's.
          const role = messages.at(-1)?.role === "user" ? "assistant" : "user";
          setMessages([...messages, { role, parts: [{ type: "text", text: "" }] }]);
        }}
      >
        Add message
      </Button>
      <div className="flex flex-col gap-1.5">
        <ConsoleSectionLabel>Response schema</ConsoleSectionLabel>
        <TextArea
          aria-label="Response schema"
          placeholder="JSON, or nothing for text"
          rows={2}
          value={responseSchema}
          onChange={(changed) => onChange({ ...prompt, responseSchema: changed })}
          error={isSchemaBroken ? "This is no JSON." : undefined}
          className="font-mono"
        />
      </div>
      <Checkbox
        label="Let the model search the web"
        checked={googleSearchGrounding}
        onChange={(changed) => onChange({ ...prompt, googleSearchGrounding: changed })}
      />
    </div>
  );
}

interface MessageEditorProps {
  message: ConsoleMessage;
  onChange(message: ConsoleMessage): void;
  /**
   * Left out when the message must stay; the button is then not rendered.
   */
  onRemove?(): void;
}

/**
 * Text parts become text areas in their order, while images are gathered as thumbnails below them.
 * This is a matter of display: `parts` itself keeps its mixed order, and both kinds are edited by
 * their place in it.
 */
function MessageEditor({ message, onChange, onRemove }: MessageEditorProps): ReactElement {
  const { role, parts } = message;
  // Gives the "Add image" button the file input to click, which opens the file chooser.
  const files = useRef<HTMLInputElement>(null);
  // The place in `parts` is noted before the texts drop out. For text, image, text, image the
  // indexes are 1 and 3, so removing the second thumbnail cuts part 3 and not part 1.
  const images = parts.flatMap((part, index) => (part.type === "text" ? [] : [{ part, index }]));
  const setParts = (changed: readonly MessagePart[]) => onChange({ ...message, parts: changed });
  const addImages = async (added: readonly File[]) => {
    // Files of other types are dropped here, since `accept` on the input does not govern what is
    // pasted. `Promise.all` keeps the order of the files, whichever is encoded first.
    const encoded = await Promise.all(added.filter(({ type }) => type.startsWith("image/")).map(toDataUrl));
    setParts([...parts, ...encoded.map((text) => ({ type: "image_data_string", image_data_string: text }) as const)]);
  };
  const takePastedImages = (event: ClipboardEvent) => {
    const pasted = [...event.clipboardData.files];
    // Without files this is an ordinary paste of text, which the browser must go on to insert by
    // itself.
    if (pasted.length === 0) return;
    // Has to be called before anything is awaited: once the event has been dispatched, the default
    // can no longer be prevented.
    event.preventDefault();
    void addImages(pasted);
  };
  return (
    <div className="flex flex-col gap-1.5">
      <div className="flex items-center gap-2">
        <Select
          aria-label="Role"
          options={[
            { value: "user" as const, label: "User" },
            { value: "assistant" as const, label: "Assistant" },
          ]}
          value={role}
          onChange={(changed) => onChange({ ...message, role: changed })}
        />
        <Button size="small" onClick={() => files.current?.click()}>
          Add image
        </Button>
        <FileInput ref={files} accept="image/*" onFiles={(chosen) => void addImages(chosen)} />
        {onRemove && <IconButton icon={CloseIcon} label="Remove message" size="small" onClick={onRemove} />}
      </div>
      {parts.map(
        (part, i) =>
          part.type === "text" && (
            <TextArea
              // biome-ignore lint/suspicious/noArrayIndexKey: parts have no other name than their place
              key={i}
              aria-label="Message"
              value={part.text}
              onChange={(text) => setParts(parts.with(i, { type: "text", text }))}
              onPaste={takePastedImages}
              className="font-mono"
            />
          ),
      )}
      {images.length > 0 && (
        <AttachedImageThumbnails images={images} onRemove={(index) => setParts(parts.toSpliced(index, 1))} />
      )}
    </div>
  );
}

interface AttachedImageThumbnailsProps {
  /** With the place of each in its message. */
  images: readonly { part: MessagePart; index: number }[];
  /**
   * Takes the place in the message's `parts`, not the place among the thumbnails.
   */
  onRemove(index: number): void;
}

function AttachedImageThumbnails({ images, onRemove }: AttachedImageThumbnailsProps): ReactElement {
  // The remove button is hidden by opacity alone, so it can still take the keyboard focus, which
  // makes it visible just as hovering does.
  return (
    <div className="flex flex-wrap gap-2">
      {images.map(({ part, index }) => (
        <div key={index} className="group relative size-16">
          <Thumbnail part={part} />
          <button
            type="button"
            aria-label="Remove image"
            onClick={() => onRemove(index)}
            className="absolute -end-1.5 -top-1.5 grid size-5 place-items-center rounded-full border zq-clr-background-elevated opacity-0 focus-visible:opacity-100 group-hover:opacity-100"
          >
            <CloseIcon size={12} />
          </button>
        </div>
      ))}
    </div>
  );
}

/** In a browser the picture has a tab to itself, in the application a dialog: windows there show only its own pages. */
function Thumbnail({ part }: { part: MessagePart }): ReactElement {
  const address = imageAddressOf(part) ?? "";
  const isInline = part.type !== "image_url";
  const [isLarge, setLarge] = useState(false);
  // The size is reckoned from the length of the encoded text: 136,500 characters, at 1365 to a
  // kilobyte, read as 100 KB.
  const title = isInline ? `Inline image, ${formatCount(toKilobytes(address.length))} KB` : address;
  const open = async () => {
    if (Env.app.isDesktop) return setLarge(true);
    // Browsers open no data address in a new tab.
    const shown = isInline ? URL.createObjectURL(await (await fetch(address)).blob()) : address;
    // `noreferrer` implies `noopener` as well: the new tab gets no handle on this page, and the
    // call returns null.
    window.open(shown, "_blank", "noreferrer");
  };
  // An address that fails the check is neither loaded nor opened; an empty box with the title
  // stands in its place. This return must stay below `useState`, as hooks have to run in the same
  // order on every render.
  if (!isSafeUrl(address, true)) return <span title={title} className="block size-full rounded-sm border" />;
  return (
    <>
      <button
        type="button"
        title={title}
        className="block size-full overflow-hidden rounded-sm border"
        onClick={() => void open()}
      >
        <img src={address} alt={title} className="size-full object-cover" />
      </button>
      {isLarge && (
        <Dialog size="content" title={title} onClose={() => setLarge(false)}>
          <img src={address} alt="" className="max-h-[75vh] min-w-48 object-contain" />
        </Dialog>
      )}
    </>
  );
}

/**
 * Used twice: copied into new configs, and shown for configs that lack a parameter.
 */
const usualParameters = { temperature: 1, maxOutputTokens: 8000 };
/**
 * Values are widened to string so that a model outside the catalogue can join the options. The
 * list must not be empty, because `newModelConfig` picks by remainder: with three models,
 * `numBefore` 0, 1 and 2 take them in turn and 3 takes the first again.
 */
const models = Object.values(aiModelCatalogue).map(({ value, displayName }) => ({
  value: value as string,
  label: displayName,
}));
/** Each further one begins with another model. */
export const newModelConfig = (numBefore = 0): ModelConfig => ({
  id: crypto.randomUUID(),
  model: models[numBefore % models.length].value,
  ...usualParameters,
});

interface ModelConfigEditorProps {
  config: ModelConfig;
  onChange(config: ModelConfig): void;
  onRemove?(): void;
}

export function ModelConfigEditor({ config, onChange, onRemove }: ModelConfigEditorProps): ReactElement {
  // A config may lack either parameter, as one from an upgraded older run can. The defaults serve
  // the display only: the handlers spread `config` itself, so an edit changes just its own field.
  const { model, temperature, maxOutputTokens } = { ...usualParameters, ...config };
  // A stored config can name a model that the catalogue does not have. It then gets an option of
  // its own, labelled with its raw value, so that the select can show the current choice.
  const isKnown = models.some(({ value }) => value === model);
  return (
    <div className="flex flex-wrap items-center gap-2">
      <Select
        aria-label="Model"
        options={isKnown ? models : [...models, { value: model, label: model }]}
        value={model}
        onChange={(chosen) => onChange({ ...config, model: chosen })}
        className="w-52"
      />
      <CommitNumberInput
        label="Temperature"
        value={temperature}
        min={0}
        max={2}
        step={0.1}
        onChange={(changed) => onChange({ ...config, temperature: changed })}
      />
      <CommitNumberInput
        label="Tokens at most"
        value={maxOutputTokens}
        min={1}
        max={64_000}
        step={100}
        onChange={(changed) => onChange({ ...config, maxOutputTokens: changed })}
      />
      {onRemove && <IconButton icon={CloseIcon} label="Remove model" size="small" onClick={onRemove} />}
    </div>
  );
}

interface CommitNumberInputProps {
  label: string;
  value: number;
  /**
   * Called with a finite number that differs from `value`, not on each keystroke.
   */
  onChange(value: number): void;
  min: number;
  max: number;
  step: number;
  disabled?: boolean;
}

/** What is typed counts on Enter and on leaving. What is no number leaves the value as it was. */
function CommitNumberInput({ label, value, onChange, ...rest }: CommitNumberInputProps): ReactElement {
  // Undefined while nobody is typing, when the field shows `value`. During typing the raw text is
  // held here, so the parent does not hear of unfinished numbers.
  const [typed, setTyped] = useState<string>();
  const commit = () => {
    const number = Number(typed);
    // The trim matters because `Number` turns blank text into 0, so a cleared field would
    // otherwise commit 0. With a value of 1, typing 0.7 calls `onChange(0.7)`, while 1.0 equals
    // the value and calls nothing.
    if (typed?.trim() && Number.isFinite(number) && number !== value) onChange(number);
    // Lets the field show `value` again, be it the new one or the old. It also makes the blur that
    // follows Enter harmless: with nothing typed, the second commit calls nothing.
    setTyped(undefined);
  };
  return (
    // Its name stays beside it when the row has no room.
    <div className="flex items-center gap-2">
      <span className="zq-clr-content-secondary">{label}</span>
      <input
        {...rest}
        type="number"
        aria-label={label}
        value={typed ?? String(value)}
        onChange={({ target }) => setTyped(target.value)}
        onBlur={commit}
        onKeyDown={(event) => event.key === "Enter" && commit()}
        className="h-[30px] w-20 rounded-sm border zq-clr-border-strong zq-clr-background-primary px-2 text-end text-ui tabular-nums"
      />
    </div>
  );
}
