import { type KeyboardEvent, type ReactElement, useState } from "react";
import { translate } from "#client/runtime/translate.ts";
import { KeyHint } from "#client/ui/controls/key_hint.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { setPopupContent } from "#client/ui/popups/popup_hosts.ts";
import { getShortcutGroups } from "../commands/shortcut_groups.ts";
import type { ShortcutActionId } from "../keys/default_keys.ts";
import { keyboardShortcutSetting, keyHintOf } from "../keys/key_bindings.ts";
import { combinationsOf } from "../keys/key_combinations.ts";

/** All keys, and the way to choose others. */
export function openKeyboardShortcuts(): void {
  setPopupContent(<KeyboardShortcuts />, { title: translate("Keyboard Shortcuts"), size: "lg" });
}

function KeyboardShortcuts(): ReactElement {
  const groups = useReactive(getShortcutGroups, [], "KeyboardShortcuts");
  return (
    <>
      <p className="mb-4 text-ui zq-clr-content-secondary">
        {translate("Choose an action and press the keys that you want for it, or Backspace for none.")}
      </p>
      <div className="-mx-2 columns-2 gap-8">
        {groups.map(({ name, shortcuts }) => (
          <section key={name} className="mb-5 break-inside-avoid-column">
            <h3 className="mb-1 px-2 font-semibold text-ui">{name}</h3>
            {shortcuts.map((shortcut) => (
              <ShortcutRow key={shortcut.action} {...shortcut} />
            ))}
          </section>
        ))}
      </div>
    </>
  );
}

function ShortcutRow({ action, name }: { action: ShortcutActionId; name: string }): ReactElement {
  const keys = useReactive(() => keyHintOf(action), [action], "ShortcutRow");
  const [isListening, setListening] = useState(false);

  const onKeyDown = (event: KeyboardEvent) => {
    if (!isListening || ["Control", "Shift", "Alt", "Meta"].includes(event.key)) return;
    event.preventDefault();
    event.stopPropagation();
    setListening(false);
    if (event.key === "Escape") return;
    const [combination] = combinationsOf(event.nativeEvent);
    void keyboardShortcutSetting(action).set(event.key === "Backspace" ? "" : combination);
  };
  return (
    <button
      type="button"
      data-test={action}
      onClick={() => setListening(!isListening)}
      onKeyDown={onKeyDown}
      onBlur={() => setListening(false)}
      className="flex min-h-7 w-full items-center justify-between gap-3 rounded-sm px-2 text-left text-ui hover:zq-clr-background-tertiary"
    >
      <span className="truncate">{name}</span>
      {isListening ? (
        <span className="shrink-0 zq-clr-content-accent">{translate("Press keys …")}</span>
      ) : (
        keys && <KeyHint keys={keys} />
      )}
    </button>
  );
}
