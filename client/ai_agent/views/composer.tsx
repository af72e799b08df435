/*
 * Draws the field in which a message is written, with its attachments, the choice of model and the
 * button that sends or stops. The controller owns the text, the images and the chosen model, so
 * sending passes no arguments. The textarea is uncontrolled: it reports each change through
 * setInput, and an autorun overwrites it when the controller holds other text. Dropped files and
 * pasted images go to the controller as well and come back on screen through AddedThings.
 */
import { type KeyboardEvent, type ReactElement, useLayoutEffect, useRef } from "react";
import { agentModelChoices } from "#client/ai/model_looks.tsx";
import { FocusContext, type FocusId } from "#client/records/focus_id.ts";
import { translate } from "#client/runtime/translate.ts";
import { Button, IconButton } from "#client/ui/controls/button.tsx";
import { FocusManager } from "#client/ui/focus/focus_manager.ts";
import { keepFocus } from "#client/ui/focus/keep_focus.ts";
import { useAutorun } from "#client/ui/hooks/use_autorun.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { ChevronUpDownIcon, SendIcon, StopIcon } from "#client/ui/icons/icons.ts";
import { readingAloud } from "#client/ui/needs.ts";
import { Menu } from "#client/ui/popups/menu.tsx";
import type { AIAgentController } from "../controller/agent_controller.ts";
import { agentWindow } from "../needs.ts";
import { isFieldAwaited } from "../open_chat.ts";
import { AddedThings, AttachMenu, addFiles } from "./composer_additions.tsx";
import { TutorAudioToggle } from "./tutor_voice_controls.tsx";
import { VisibleContext } from "./visible_context.tsx";
import { MicrophoneButton, VoiceBar } from "./voice_bar.tsx";

/** Undo within the field is that of the browser. */
const focusId: FocusId = [{ type: FocusContext.AIChatContainer, blockUndoRedo: true }];

interface ComposerProps {
  controller: AIAgentController;
  /**
   * While true, Stop takes the place of Send, the model cannot be changed and Enter sends nothing.
   */
  isStreaming: boolean;
}

export function Composer({ controller, isStreaming }: ComposerProps): ReactElement {
  const field = useRef<HTMLTextAreaElement>(null);
  // The text is needed here for the first value of the field and to disable Send when there are
  // neither words nor images. Later changes of the text reach the field through the autorun below,
  // since React ignores a changed defaultValue for what the field shows.
  const { text, hasImages, model } = useReactive(
    () => ({
      text: controller.input.get(),
      hasImages: controller.images.all.get().length > 0,
      model: controller.selectedModel,
    }),
    [],
    "agentComposer",
  );
  const isAwaited = useReactive(() => isFieldAwaited.get(), [], "agentFieldAwaited");
  // A layout effect moves the focus before the browser paints. Setting the flag back makes one
  // request focus the field once: the effect runs again with false and returns at its first line.
  useLayoutEffect(() => {
    if (!isAwaited) return;
    field.current?.focus();
    isFieldAwaited.set(false);
  }, [isAwaited]);
  // The field keeps its text itself: the next key may come before the page is drawn anew.
  useAutorun(() => {
    // Reading the input first makes the autorun depend on it even while the field is not mounted.
    // Typed text has already gone to the controller through onChange, so both are normally equal
    // then. Writing a different value moves the caret to the end, hence the comparison.
    const kept = controller.input.get();
    if (field.current && field.current.value !== kept) field.current.value = kept;
  }, "agentComposerText");
  const choices = agentModelChoices();
  // The selected model may be missing from the choices. Its raw value is then shown on the button
  // in place of a label.
  const chosen = choices.find(({ value }) => value === model);
  const send = () => void controller.handleSubmit();
  const onKeyDown = (event: KeyboardEvent) => {
    // Shift+Enter is left to the browser, which starts a new line. An Enter during composition
    // confirms a word in an input method, as for Japanese, and must not send the unfinished
    // message.
    if (event.key !== "Enter" || event.shiftKey || event.nativeEvent.isComposing) return;
    event.preventDefault();
    // The default was prevented before this test, so during an answer Enter neither sends nor adds
    // a new line.
    if (!isStreaming) send();
  };
  return (
    <>
      <VoiceBar controller={controller} />
      {/* What controls the reading aloud stands above the field. */}
      <div className="mx-5 mb-2 shrink-0 rounded-md border [anchor-name:--chat-field] zq-clr-border-strong zq-clr-background-primary focus-within:zq-clr-border-accent">
        <AddedThings controller={controller} />
        <textarea
          ref={field}
          rows={1}
          defaultValue={text}
          aria-label={translate("Message")}
          placeholder={translate("Ask about your notes")}
          className="field-sizing-content block max-h-48 min-h-10 w-full resize-none bg-transparent px-3 pt-2.5 text-base outline-none"
          onChange={({ target }) => controller.setInput(target.value)}
          onKeyDown={onKeyDown}
          onDrop={(event) => {
            // Dragged text carries no files and is left to the browser, which inserts it. With
            // files the default must be prevented, or the browser may open the file in place of
            // the app.
            const files = [...event.dataTransfer.files];
            if (files.length === 0) return;
            event.preventDefault();
            void addFiles(controller, files);
          }}
          onPaste={(event) => {
            // Plain text wins: a copy from an office program can hold both the words and a picture
            // of them, and then the browser pastes the words and the images are ignored.
            const images = [...event.clipboardData.files].filter(({ type }) => type.startsWith("image/"));
            if (images.length > 0 && !event.clipboardData.types.includes("text/plain")) controller.images.add(images);
          }}
          onFocus={() => {
            // The selection in the window is read before takeFocus gives the focus to the chat. An
            // empty selection changes nothing, so what was attached earlier stays.
            const selected = agentWindow().selectedZibIds();
            if (selected.length > 0) controller.attachSelected(selected);
            FocusManager.takeFocus(focusId);
          }}
          onBlur={() => FocusManager.isInFocus(focusId) && FocusManager.blurFocusedElement()}
        />
        <div className="flex items-center gap-0.5 px-1.5 pb-1.5">
          <AttachMenu controller={controller} />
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
              className="min-w-0 shrink!"
            >
              <span className="truncate">{chosen?.label ?? model}</span>
            </Button>
          </Menu>
          <span className="flex-1" />
          <TutorAudioToggle silence={() => readingAloud().stop()} />
          <MicrophoneButton controller={controller} />
          {isStreaming ? (
            <IconButton
              icon={StopIcon}
              label={translate("Stop")}
              onMouseDown={keepFocus}
              onClick={() => controller.conversation.getNonReactive().stopStreaming()}
            />
          ) : (
            <IconButton
              icon={SendIcon}
              label={translate("Send")}
              disabled={text.trim() === "" && !hasImages}
              // Otherwise the next question would grade the cards beside the chat.
              onMouseDown={keepFocus}
              onClick={send}
            />
          )}
        </div>
      </div>
      <VisibleContext />
    </>
  );
}
