/*
 * Lists the signs typed in a line, the actions with their keys and the fixed shortcuts, all
 * narrowed by one search field, and lets the user give an action other keys. The same list serves
 * as a popup and as a pane of the settings. A row listens after a click: the next full combination
 * is checked by refusalOf and then either bound or answered with a remark. The bindings themselves
 * live outside the components, which read them reactively, so the list and the rows follow a
 * change made in another row.
 */
import { type KeyboardEvent, type ReactElement, useState } from "react";
import { translate } from "#client/runtime/translate.ts";
import { IconButton } from "#client/ui/controls/button.tsx";
import { KeyHint, keysToText } from "#client/ui/controls/key_hint.tsx";
import { TextField } from "#client/ui/controls/text_field.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { ReplayIcon, SidebarSearchIcon } from "#client/ui/icons/icons.ts";
import { closePopup, setPopupContent } from "#client/ui/popups/popup_hosts.ts";
import { getShortcutDisplayInfo, getShortcutGroups, type ShortcutGroup } from "../commands/shortcut_groups.ts";
import { defaultKeysOf, type ShortcutActionId } from "../keys/default_keys.ts";
import { fixedShortcuts, fixedShortcutWith } from "../keys/fixed_keys.ts";
import { bindKeys, keysOf, matchesShortcutAction, toKeyHint } from "../keys/key_bindings.ts";
import { combinationByPlace, combinationsOf, isCommandKey } from "../keys/key_combinations.ts";
import { isSystemShortcut } from "../keys/system_shortcuts.ts";
import { getTypedSigns } from "../line/input/typed_signs.ts";

/** All keys, and the way to choose others. */
export function openKeyboardShortcuts(): void {
  setPopupContent(<KeyboardShortcuts />, { title: translate("Keyboard Shortcuts"), size: "lg", className: "h-full" });
}

/** Among other settings: who types in their search has come upon it, and types on there. */
export function KeyboardShortcutsPane(): ReactElement {
  // Asked once, at the first render: the field that has the focus then keeps it, and later moves
  // of the focus change nothing here.
  const [takesFocus] = useState(() => !(document.activeElement instanceof HTMLInputElement));
  return <KeyboardShortcuts takesFocus={takesFocus} />;
}

function KeyboardShortcuts({ takesFocus = true }: { takesFocus?: boolean }): ReactElement {
  const [query, setQuery] = useState("");
  const groups = useReactive(() => findShortcuts(query), [query], "KeyboardShortcuts");
  // Only the first of the keys is searched, as it is the only one shown.
  const fixed = Object.values(fixedShortcuts).filter(({ name, keys }) => fits(query, translate(name), keys[0]));
  // The signs are searched as part of the name, since they are no key combination that toKeyHint
  // would have to turn into a hint.
  const typed = getTypedSigns().filter(({ name, signs }) => fits(query, `${name} ${signs}`, ""));
  // Hears keys that bubble up from the controls. A listening row stops its own, so the combination
  // that closes this popup can be pressed there without closing it. Without the test for a command
  // key, a plain key bound to the action would close the popup while somebody types it in the
  // search field.
  const closeByItsKey = (event: KeyboardEvent) => {
    if (!isCommandKey(event) || !matchesShortcutAction(event.nativeEvent, "ToggleHelp")) return;
    event.preventDefault();
    void closePopup(true);
  };
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: it hears the keys of the controls in it
    <div onKeyDown={closeByItsKey}>
      <TextField
        autoFocus={takesFocus}
        className="mb-4"
        icon={SidebarSearchIcon}
        aria-label={translate("Find an action or a key")}
        placeholder={translate("Find an action or a key")}
        hint={translate("Choose an action and press the keys that you want for it, or Backspace for none.")}
        value={query}
        onChange={setQuery}
      />
      <div className="-mx-2 columns-[2_200px] gap-8">
        {typed.length > 0 && (
          <section className={sectionLook}>
            <h3 className={headingLook}>{translate("Typed in a Line")}</h3>
            {typed.map(({ name, signs }) => (
              <div key={name} className={rowLook}>
                {name}
                <KeyHint keys={signs} />
              </div>
            ))}
          </section>
        )}
        {groups.map(({ name, shortcuts }) => (
          <section key={name} className={sectionLook}>
            <h3 className={headingLook}>{name}</h3>
            {shortcuts.map((action) => (
              <ShortcutRow key={action} action={action} />
            ))}
            {shortcuts.length === 0 && (
              <p className={`${rowLook} zq-clr-content-tertiary`}>{translate("No plugin has commands")}</p>
            )}
          </section>
        ))}
        {fixed.length > 0 && (
          <section className={sectionLook}>
            <h3 className={headingLook}>{translate("Always the Same")}</h3>
            {fixed.map(({ name, keys }) => (
              <div key={name} className={rowLook}>
                {translate(name)}
                <KeyHint keys={toKeyHint(keys[0])} />
              </div>
            ))}
          </section>
        )}
      </div>
      {typed.length + groups.length + fixed.length === 0 && (
        <p className="text-ui zq-clr-content-tertiary">{translate("No action has that name or key.")}</p>
      )}
    </div>
  );
}

const sectionLook = "mb-5 break-inside-avoid-column";
const headingLook = "mb-1 px-2 font-semibold text-ui";
const rowLook = "flex min-h-7 min-w-0 flex-1 items-center justify-between gap-3 rounded-sm px-2 text-start text-ui";

/** Reactive. */
function findShortcuts(query: string): ShortcutGroup[] {
  // The name of the group counts as well, so typing it lists all of its actions.
  const groups = getShortcutGroups().map(({ name, shortcuts }) => ({
    name,
    shortcuts: shortcuts.filter((each) => fits(query, `${name} ${getShortcutDisplayInfo(each).name}`, keysOf(each))),
  }));
  // An empty group stays only while nothing is typed, and then says that it has no commands. In a
  // search it would be a heading without a result.
  return groups.filter(({ shortcuts }) => shortcuts.length > 0 || !query);
}

/** Every word begins one of the name or of the keys, as they are shown or called: "head", "ctrl+b", "enter". */
function fits(query: string, name: string, keys: string): boolean {
  // "ctrl+b" becomes "ctrl" and "b". An empty query becomes one empty word, with which every word
  // begins, so everything fits. For the same reason "ctrl+" finds as much as "ctrl" while the rest
  // is still to be typed.
  const wordsOf = (text: string) => text.toLowerCase().split(/[\s+]+/);
  const all = (words: string[]) => wordsOf(query).every((typed) => words.some((word) => word.startsWith(typed)));
  // All typed words must fit the name or all must fit the keys; they can't be shared out between
  // the two.
  return all(wordsOf(name)) || all(wordsOf(`${keysToText(toKeyHint(keys))} ${keys}`));
}

function ShortcutRow({ action }: { action: ShortcutActionId }): ReactElement {
  const keys = useReactive(() => keysOf(action), [action], "ShortcutRow");
  const [isListening, setListening] = useState(false);
  const [remark, setRemark] = useState<string>();
  const { name } = getShortcutDisplayInfo(action);

  // A text binds these keys, an empty one leaves the action without any, and null goes back to the
  // default. The remark is set each time, so an earlier refusal disappears when no other action
  // has lost its keys.
  const bind = (next: string | null) => {
    const [loser] = bindKeys(action, next);
    setListening(false);
    const other = loser && getShortcutDisplayInfo(loser).name;
    setRemark(other && translate("“{{other}}” had these keys and has none now.", { other }));
  };
  const onKeyDown = (event: KeyboardEvent) => {
    // Holding Ctrl sends a keydown of its own before the letter comes. Such keys are passed over,
    // and the row goes on listening.
    if (!isListening || ["Control", "Shift", "Alt", "AltGraph", "Meta"].includes(event.key)) return;
    // Otherwise Tab would move the focus away, which ends the listening, and Enter would click the
    // button, which toggles it.
    event.preventDefault();
    event.stopPropagation();
    const pressed = event.nativeEvent;
    // If no combination comes out of the pressed keys, next is undefined and the row just waits
    // for another.
    const [next] = isSystemShortcut(action) ? [combinationByPlace(pressed)] : combinationsOf(pressed);
    const refusal = next && refusalOf(action, next, pressed);
    // Escape and Backspace are looked at before the refusal, so they work even though they are
    // keys without a modifier. After a refusal the row still listens, and other keys can be tried
    // at once.
    if (next === "escape") setListening(false);
    else if (next === "backspace") bind("");
    else if (refusal) setRemark(refusal);
    else if (next) bind(next);
  };
  return (
    <div>
      <div className="flex items-center">
        <button
          type="button"
          data-test={action}
          onClick={() => setListening(!isListening)}
          onKeyDown={onKeyDown}
          onBlur={() => setListening(false)}
          className={`${rowLook} hover:zq-clr-background-tertiary`}
        >
          <span className="truncate">{name}</span>
          {isListening ? (
            <span className="shrink-0 zq-clr-content-accent">{translate("Press keys …")}</span>
          ) : (
            keys && <KeyHint keys={toKeyHint(keys)} />
          )}
        </button>
        {keys !== defaultKeysOf(action) && (
          <IconButton
            size="small"
            icon={ReplayIcon}
            label={translate("Reset the keys of “{{name}}”", { name })}
            onClick={() => bind(null)}
          />
        )}
      </div>
      {remark && (
        <p role="status" className="px-2 py-1 text-sm zq-clr-content-tertiary">
          {remark}
        </p>
      )}
    </div>
  );
}

/** Why the action would never be run by these keys. */
function refusalOf(action: ShortcutActionId, keys: string, pressed: globalThis.KeyboardEvent): string | undefined {
  // This comes first so that an action can have its default keys back even if they would be
  // refused to others.
  if (keys === defaultKeysOf(action)) return undefined;
  const fixed = fixedShortcutWith(keys);
  if (fixed)
    return translate("These keys are reserved for “{{name}}”.", { name: translate(fixedShortcuts[fixed].name) });
  // For a system shortcut, Tab counts as plain unless mod or opt is held with it, even where
  // isCommandKey accepts the event.
  const isPlain =
    !isCommandKey(pressed) || (pressed.key === "Tab" && isSystemShortcut(action) && !/mod|opt/.test(keys));
  if (!isPlain || getShortcutDisplayInfo(action).takesPlainKeys) return undefined;
  return translate("That key is needed for writing. Hold {{mod}} or {{alt}} with it.", {
    mod: keysToText("Mod"),
    alt: keysToText("Alt"),
  });
}
