import { type KeyboardEvent, type ReactElement, useLayoutEffect, useRef } from "react";
import { agentModelChoices } from "#client/ai/models/model_looks.tsx";
import { FocusContext, type FocusId } from "#client/records/focus_id.ts";
import { translate } from "#client/runtime/translate.ts";
import { Button, IconButton } from "#client/ui/controls/button.tsx";
import { FocusManager } from "#client/ui/focus/focus_manager.ts";
import { useAutorun } from "#client/ui/hooks/use_autorun.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { ChevronUpDownIcon, CloseIcon, SendIcon, StopIcon } from "#client/ui/icons/icons.ts";
import { Menu } from "#client/ui/popups/menu.tsx";
import type { AIAgentController } from "../controller/agent_controller.ts";
import { agentWindow } from "../needs.ts";
import { VisibleContext } from "./visible_context.tsx";

/** Undo within the field is that of the browser. */
const focusId: FocusId = [{ type: FocusContext.AIChatContainer, blockUndoRedo: true }];

interface ComposerProps {
  controller: AIAgentController;
  isStreaming: boolean;
}

export function Composer({ controller, isStreaming }: ComposerProps): ReactElement {
  const field = useRef<HTMLTextAreaElement>(null);
  const { text, quote, attached, model } = useReactive(
    () => ({
      text: controller.input.get(),
      attached: controller.attachedZibIds.get(),
      quote: controller.quotedSelection.get(),
      model: controller.selectedModel,
    }),
    [],
    "agentComposer",
  );
  useLayoutEffect(() => field.current?.focus(), []);
  // The field keeps its text itself: the next key may come before the page is drawn anew.
  useAutorun(() => {
    const kept = controller.input.get();
    if (field.current && field.current.value !== kept) field.current.value = kept;
  }, "agentComposerText");
  useLayoutEffect(() => {
    if (quote !== undefined) field.current?.focus();
  }, [quote]);
  const choices = agentModelChoices();
  const chosen = choices.find(({ value }) => value === model);
  const send = () => void controller.handleSubmit();
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key !== "Enter" || event.shiftKey || event.nativeEvent.isComposing) return;
    event.preventDefault();
    if (!isStreaming) send();
  };
  return (
    <>
      <div className="mx-5 mb-2 shrink-0 rounded-md border zq-clr-border-strong zq-clr-background-primary focus-within:zq-clr-border-accent">
        {quote !== undefined && (
          <div className="mx-3 mt-3 flex items-start gap-2 border-s-2 ps-2 text-ui zq-clr-content-secondary">
            <span className="line-clamp-3 min-w-0 flex-1">{quote}</span>
            <IconButton
              size="small"
              icon={CloseIcon}
              label={translate("Without these words")}
              onClick={() => controller.quotedSelection.set(undefined)}
            />
          </div>
        )}
        {attached.length > 0 && (
          <div className="mx-3 mt-3 flex items-center gap-2 text-ui zq-clr-content-secondary">
            <span className="min-w-0 flex-1 truncate">
              {translate("About {{numZibs,number}} selected bullets", { numZibs: attached.length })}
            </span>
            <IconButton
              size="small"
              icon={CloseIcon}
              label={translate("Without these bullets")}
              onClick={() => controller.attachedZibIds.set([])}
            />
          </div>
        )}
        <textarea
          ref={field}
          rows={1}
          defaultValue={text}
          aria-label={translate("Message")}
          placeholder={translate("Ask about your notes")}
          className="field-sizing-content block max-h-48 min-h-10 w-full resize-none bg-transparent px-3 pt-2.5 text-base outline-none"
          onChange={({ target }) => controller.setInput(target.value)}
          onKeyDown={onKeyDown}
          onFocus={() => {
            const selected = agentWindow().selectedZibIds();
            if (selected.length > 0) controller.attachedZibIds.set(selected);
            FocusManager.takeFocus(focusId);
          }}
          onBlur={() => FocusManager.isInFocus(focusId) && FocusManager.blurFocusedElement()}
        />
        <div className="flex items-center justify-between px-1.5 pb-1.5">
          <Menu
            placement="top-start"
            options={choices.map(({ value, label, Icon }) => ({
              label,
              artwork: Icon,
              isSelected: value === model,
              action: () => controller.setSelectedModel(value),
            }))}
          >
            <Button
              kind="quiet"
              endEnhancer={ChevronUpDownIcon}
              aria-label={translate("Model: {{name}}", { name: chosen?.label ?? model })}
              disabled={isStreaming}
            >
              {chosen?.label ?? model}
            </Button>
          </Menu>
          {isStreaming ? (
            <IconButton
              icon={StopIcon}
              label={translate("Stop")}
              onClick={() => controller.conversation.getNonReactive().stopStreaming()}
            />
          ) : (
            <IconButton icon={SendIcon} label={translate("Send")} disabled={text.trim() === ""} onClick={send} />
          )}
        </div>
      </div>
      <VisibleContext />
    </>
  );
}
