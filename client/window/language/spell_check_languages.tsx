/*
 * Lets somebody choose the languages for spell checking from a list that the desktop host
 * supplies. A spinner stands in for the list, and the host is asked only once that spinner comes
 * into view. After that each tick of a checkbox changes the shown choice at once and sends the
 * complete new selection to the host. An error on loading or on saving puts a message in place of
 * the whole list.
 */
import { type ReactElement, useEffect, useRef, useState } from "react";
import { captureException } from "#client/diagnostics/error_reporter.ts";
import { getInterfaceLocale, translate } from "#client/runtime/translate.ts";
import { ipcGetSpellCheckerLanguages, ipcSetSpellCheckerLanguages } from "#client/runtime/window/desktop_host.ts";
import { Checkbox } from "#client/ui/controls/checkbox.tsx";
import { CenteredSpinner } from "#client/ui/controls/spinner.tsx";

interface Language {
  code: string;
  name: string;
}

/** The browser checks the spelling, and fetches a dictionary for each chosen language. */
export function SpellCheckLanguages(): ReactElement {
  const [languages, setLanguages] = useState<Language[]>();
  const [selected, setSelected] = useState<string[]>([]);
  const [hasFailed, setFailed] = useState(false);
  const place = useRef<HTMLDivElement>(null);
  useEffect(() => {
    const load = () =>
      ipcGetSpellCheckerLanguages().then(
        ({ availableLanguages, selectedLanguages }) => {
          setLanguages(inOrder(availableLanguages, selectedLanguages));
          setSelected(selectedLanguages);
        },
        (error) => {
          captureException(error);
          setFailed(true);
        },
      );
    // The browser opens a window of its own to answer, which is not to happen whenever somebody opens the settings.
    const observer = new IntersectionObserver(([entry]) => {
      // An observer also reports once right after it starts, even when the element is out of view.
      if (!entry?.isIntersecting) return;
      // Disconnecting before loading makes sure that scrolling away and back doesn't ask a second
      // time.
      observer.disconnect();
      void load();
    });
    // The element is there: effects run after the first render, which draws the spinner because no
    // languages are set yet.
    observer.observe(place.current!);
    return () => observer.disconnect();
  }, []);
  const choose = (codes: string[]) => {
    // Shown before the host has answered. A failure doesn't take it back, as the message then
    // replaces the list.
    setSelected(codes);
    ipcSetSpellCheckerLanguages(codes).catch((error) => {
      captureException(error);
      setFailed(true);
    });
  };
  if (hasFailed) {
    return (
      <p role="alert">{translate("Failed to load spell checker languages. Please restart Kessaro and try again.")}</p>
    );
  }
  if (!languages) {
    return (
      <div ref={place}>
        <CenteredSpinner />
      </div>
    );
  }
  return (
    <div className="flex flex-col gap-4">
      <p className="text-ui zq-clr-content-secondary">
        {translate("Select the languages you want to use for spell checking. Multiple languages can be selected.")}
      </p>
      <div className="flex max-h-[50vh] flex-col gap-2 overflow-y-auto rounded-md border p-3">
        {languages.map(({ code, name }) => (
          <Checkbox
            key={code}
            label={name}
            checked={selected.includes(code)}
            onChange={(isOn) => choose(isOn ? [...selected, code] : selected.filter((each) => each !== code))}
          />
        ))}
      </div>
    </div>
  );
}

/** The chosen ones first. They keep their places while the list is open. */
function inOrder(available: string[], selected: string[]): Language[] {
  const names = new Intl.DisplayNames(getInterfaceLocale(), { type: "language" });
  const languages = available.map((code) => ({ code, name: names.of(code) ?? code }));
  languages.sort((a, b) => a.name.localeCompare(b.name));
  const isSelected = ({ code }: Language) => selected.includes(code);
  // With English names and "fr" chosen, "de", "en" and "fr" come out as French, English, German:
  // both parts keep the order by name.
  return [...languages.filter(isSelected), ...languages.filter((language) => !isSelected(language))];
}
