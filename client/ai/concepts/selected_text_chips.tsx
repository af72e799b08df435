/*
 * Puts a row of buttons above selected words. Each press closes the row first and then runs its
 * action. All showings share one React root, made on the first call and kept, and closing renders
 * null into it. Explaining, with or without an example, goes to `explainWords` with the same words
 * and range, while the PDF and ask buttons appear only where their conditions hold.
 */
import type { ReactElement } from "react";
import { createRoot, type Root } from "react-dom/client";
import { selectionTalks } from "#client/editor/line/needs.ts";
import { translate } from "#client/runtime/translate.ts";
import { trackClick } from "#client/settings/usage/click_counts.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { FileIcon, LightbulbOutlineIcon, QuoteIcon, SparklesOneIcon } from "#client/ui/icons/icons.ts";
import type { Icon } from "#client/ui/icons/make_icon.tsx";
import { Popup } from "#client/ui/popups/popup.tsx";
import { explainWords, type WordsToExplain } from "./word_popup.tsx";

let root: Root | undefined;

/** What can be done with selected words that are no line of a note. */
export function showSelectedTextChips(words: WordsToExplain, place: Range, showSource?: (words: string) => void): void {
  root ??= createRoot(document.createElement("div"));
  const close = () => root!.render(null);
  // The fresh key mounts a new popup for each call, so a row still open for other words is
  // replaced and keeps no state.
  root.render(<SelectedTextChips key={performance.now()} {...{ words, place, showSource }} onClose={close} />);
}

interface SelectedTextChipsProps {
  words: WordsToExplain;
  place: Range;
  showSource?(words: string): void;
  onClose(): void;
}

function SelectedTextChips({ words, place, showSource, onClose }: SelectedTextChipsProps): ReactElement {
  const text = words.words;
  const ask = () => selectionTalks().askAboutSelection({ before: [], words: [text], after: [] });
  const chips: { id: string; label: string; icon: Icon; run(): void }[] = [
    { id: "explain", label: translate("Explain"), icon: LightbulbOutlineIcon, run: () => explainWords(words, place) },
    {
      id: "example",
      label: translate("Example"),
      icon: QuoteIcon,
      // `isTerm` lets the popup take the words as they stand, with no model asked for a better
      // name, and `wantsExample` starts it on the example tab.
      run: () => explainWords({ ...words, isTerm: true, wantsExample: true }, place),
    },
    ...(showSource ? [{ id: "pdf", label: translate("Show PDF"), icon: FileIcon, run: () => showSource(text) }] : []),
    ...(selectionTalks().enableAIFeatures()
      ? [{ id: "ask", label: translate("Ask"), icon: SparklesOneIcon, run: ask }]
      : []),
  ];
  return (
    <Popup
      anchor={place}
      placement="top"
      gap={6}
      dontTakeFocus
      onClose={onClose}
      aria-label={translate("Selected text actions")}
    >
      {/* biome-ignore lint/a11y/noStaticElementInteractions: the words stay selected while its buttons are pressed */}
      <div className="flex p-1" onMouseDown={(event) => event.preventDefault()}>
        {chips.map(({ id, label, icon, run }) => (
          <Button
            key={id}
            kind="quiet"
            size="small"
            startEnhancer={icon}
            onClick={trackClick("insight", "SelectedTextChips", `Selected Text Chip ${id}`, () => {
              // The explanation renders into a root of its own, so without this the row would stay
              // open beside it.
              onClose();
              run();
            })}
          >
            {label}
          </Button>
        ))}
      </div>
    </Popup>
  );
}
