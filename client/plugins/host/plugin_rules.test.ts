/*
 * Checks the rules that plugins are held to: what they may store, what a manifest must look like,
 * which addresses are local, which styles and keys are refused and who hears of events. Most cases
 * are rows of an input and its expected answer, and limits are tried on both sides, with the last
 * value that passes and the first that fails. The rules are called directly, without a running
 * plugin; only the last test fills `widgetInstances`, with fake widgets.
 */
import { describe, expect, test, vi } from "vitest";
import { isCompatibleWithAppVersion, isLocalAddress, parsePluginManifest } from "./installed_plugins.ts";
import { canBePluginKey } from "./plugin_commands.ts";
import { emitPluginEvent } from "./plugin_events.ts";
import { comparesWords, namesAddress } from "./plugin_styles.ts";
import { checkPluginStorage, storedKeyOf } from "./synced_storage.ts";
import { type WidgetInstance, widgetInstances } from "./widget_instance.ts";

describe("what a plugin stores", () => {
  // Asks as plugin "p" would when it writes `key`, with `stored` as what is there already.
  const check = (key: string, value: unknown, stored: { key: string; value: unknown }[] = []) =>
    checkPluginStorage("p", { key, storedKey: storedKeyOf("p", key), value }, stored);
  const letters = (count: number) => "a".repeat(count);
  // Keys "0" to `count - 1` of plugin "p", so a new key adds an entry and "0" replaces one.
  const entries = (count: number, value: unknown = 1) =>
    Array.from({ length: count }, (_, index) => ({ key: storedKeyOf("p", String(index)), value }));

  // 900 KB are 900 × 1024 = 921,600 letters of one byte each. The last row is over that with
  // 940,000, but passes because it replaces 950,000.
  test.each([
    ["a key of 1,000 letters", letters(1000), 1, [], undefined],
    ["a longer key", letters(1001), 1, [], "1000 character"],
    ["a value of 900 KB", "k", letters(921_600), [], undefined],
    ["a larger value", "k", letters(921_601), [], "900 KB"],
    ["lists within each other", "k", JSON.parse(`${"[".repeat(500)}${"]".repeat(500)}`), [], undefined],
    ["more of them", "k", JSON.parse(`${"[".repeat(501)}${"]".repeat(501)}`), [], "500 levels"],
    ["one that shrinks", "k", letters(940_000), [{ key: "plugin|p|k", value: letters(950_000) }], undefined],
  ])("%s", (_name, key, value, stored, error) => {
    const found = check(key, value, stored).error;
    if (error) expect(found).toContain(error);
    else expect(found).toBeUndefined();
  });

  test("much of it is warned of, and only what is the plugin's own counts", () => {
    // 1,000 entries and a new one make 1,001, which is warned of. Writing to "0" in the next line
    // leaves it at 1,000.
    expect(check("new", 1, entries(1000)).warnings).toHaveLength(1);
    expect(check("0", 2, entries(1000)).warnings).toEqual([]);
    // One setting and 999 entries are 1,000 before the new key: settings count too. The entries of
    // "p" don't count for "pp", although its name begins the same.
    expect(check("new", 1, [{ key: "pluginSetting.p.a", value: 1 }, ...entries(999)]).warnings).toHaveLength(1);
    expect(checkPluginStorage("pp", { key: "k", storedKey: "plugin|pp|k", value: 1 }, entries(1000)).warnings).toEqual(
      [],
    );
    // Only twelve entries, so here the size is what counts: 12 × 921,600 = 11,059,200 letters.
    expect(check("new", letters(921_600), entries(11, letters(921_600))).warnings).toHaveLength(1);
  });
});

describe("a manifest", () => {
  // A manifest that passes as it is, so that an error can only come from the one change of the
  // row.
  const parse = (changes: object) =>
    parsePluginManifest(JSON.stringify({ id: "a", name: "A", version: "1.0.0", ...changes }));

  // "constructor" has only allowed letters and is refused as a name that every object has. A dot
  // or a stroke is refused for the names of stored things.
  test.each([
    [{}, undefined],
    [{ id: "a.b" }, "id"],
    [{ id: "constructor" }, "id"],
    [{ id: "x|y" }, "id"],
    [{ version: "soon" }, "version"],
    // It would fit every note.
    [{ requiredScopes: [{ type: "Powerup" }] }, "powerupCode"],
    [{ requiredScopes: [{ type: "Everything" }] }, "requiredScopes"],
  ])("%j", (changes, wrong) => {
    const { errors } = parse(changes);
    // The messages begin with the path of the field, so its name is enough to look for.
    if (wrong) expect(errors!.join()).toContain(wrong);
    else expect(errors).toBeUndefined();
  });

  test("may ask for a newer application", () => {
    const manifest = (requiredAppVersion: string) => ({ manifest: parse({ requiredAppVersion }) as never });
    expect(isCompatibleWithAppVersion({ manifest: (manifest("0.0.1").manifest as any).manifest })).toBe(true);
    expect(isCompatibleWithAppVersion({ manifest: (manifest("999.0.0").manifest as any).manifest })).toBe(false);
  });
});

test.each([
  ["http://localhost:8080", true],
  ["http://[::1]:1/", true],
  ["http://127.0.0.2/", false],
  ["https://localhost.example.org/", false],
])("%s is on this computer: %s", (address, isLocal) => expect(isLocalAddress(address)).toBe(isLocal));

// An address also counts when it is written with an escape, as a bare string in `image-set`, or by
// way of a custom property. A `data:` URL carries its content with it and names none.
test.each([
  ['a { background: url("http://x") }', true],
  ["a { background: \\75rl(http://x) }", true],
  ['a { background: image-set("http://x" 1x) }', true],
  ['a { --x: "http://x"; background: image-set(var(--x) 1x) }', true],
  ['a { background: url("data:image/png;base64,AA") }', false],
  ["a { color: red }", false],
])("%s names an address: %s", (css, names) => expect(namesAddress(css)).toBe(names));

// Comparing a part of `title` or `value` counts, even behind a namespace or after a bracket within
// a string. Asking only whether `title` is there doesn't, nor do comparisons of `role` or `class`,
// nor an escaped bracket in a class name.
test.each([
  ['html:has([role="tab"][title^="S"]) iframe { width: 118px }', true],
  ['[*|title^="S"] { color: red }', true],
  ['.a:not([class="["][value*="s" i]) { color: red }', true],
  ["a { --t: \\61ttr(title) }", true],
  ['@font-face { font-family: wide; src: url("data:font/woff2,") }', true],
  ['[role="tab"][aria-selected="true"] [class*="title"], [title] { color: red }', false],
  [".w-\\[10px\\] { --look: normal }", false],
])("%s compares words of notes: %s", (css, compares) => expect(comparesWords(css)).toBe(compares));

// Shift alone doesn't make a key a shortcut, except with F keys. "ctrl+c" and "Mod+Z" have a
// modifier but are fixed shortcuts, and an empty text means no key.
test.each([
  ["mod+alt+9", true],
  ["shift+F5", true],
  ["", true],
  ["a", false],
  ["shift+enter", false],
  ["ctrl+c", false],
  ["Mod+Z", false],
])("a plugin can have the key %j: %s", (keys, can) => expect(canBePluginKey(keys)).toBe(can));

test("of notes and answers hear only plugins that may read some", () => {
  const listening = [[], [{ type: "KnowledgeBaseInfo" }], [{ type: "FocusedSubtree" }]].map((userScopes, index) => {
    // Only what `emitPluginEvent` touches is there, hence the cast.
    const instance = { pluginHost: { userPluginInfo: { userScopes } }, listensTo: () => true, dispatchEvent: vi.fn() };
    widgetInstances.set(String(index), instance as unknown as WidgetInstance);
    return instance.dispatchEvent;
  });
  emitPluginEvent("QueueCompleteCard");
  emitPluginEvent("SettingButtonClicked", "button");
  // All three hear of the button, which is the plugin's own affair. The card reaches only the one
  // with "FocusedSubtree": no scope, or "KnowledgeBaseInfo" alone, isn't enough.
  expect(listening.map(({ mock }) => mock.calls.length)).toEqual([1, 1, 2]);
});
