/*
 * Renders a landing page that sets the application beside another one: a heading, a sentence, a
 * table of features and a button to begin. All content comes from a config, and the component adds
 * no more than the layout and the callback of the button. Each row holds two booleans, which turn
 * into a tick or a dash.
 */
import type { ReactElement } from "react";
import { translate } from "#client/runtime/translate.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { CheckIcon, MinusIcon } from "#client/ui/icons/icons.ts";

/**
 * The feature text is also the React key of its row, so no two rows of one page may have the same.
 */
export interface CompetitorPageConfig {
  /** Of the other application. */
  name: string;
  /**
   * Passes through translate when it is shown, as the features do, so the untranslated text
   * belongs here. The name is shown as it is and also fills the place in the heading.
   */
  sentence: string;
  /** What people ask for, and who has it. */
  rows: readonly { feature: string; here: boolean; there: boolean }[];
}

/** By the last part of their addresses. */
export const competitors: Readonly<Record<string, CompetitorPageConfig>> = {};

interface CompetitorPageProps extends CompetitorPageConfig {
  /**
   * The page does not know where beginning leads; whoever shows it decides.
   */
  onBegin(): void;
}

/** Compares the application with another one. */
export function CompetitorPage({ name, onBegin, rows, sentence }: CompetitorPageProps): ReactElement {
  // The empty first cell of the head stands above the features. The two columns of marks have a
  // fixed width, and the features take the rest.
  return (
    <main className="h-full overflow-y-auto px-6">
      <div className="mx-auto flex max-w-[680px] flex-col items-center gap-10 py-16">
        <header className="text-center">
          <h1 className="text-balance font-bold text-3xl">{translate("Kessaro and {{name}}", { name })}</h1>
          <p className="mt-3 text-balance text-lg zq-clr-content-secondary">{translate(sentence)}</p>
        </header>
        <table className="w-full text-base">
          <thead>
            <tr className="text-ui">
              <td />
              <th className="w-28 rounded-t-md py-3 font-semibold zq-clr-background-accent zq-clr-content-accent">
                Kessaro
              </th>
              <th className="w-28 py-3 font-medium zq-clr-content-secondary">{name}</th>
            </tr>
          </thead>
          <tbody>
            {rows.map(({ feature, here, there }) => (
              <tr key={feature} className="border-t">
                <th className="py-3 text-start font-normal">{translate(feature)}</th>
                <td className="zq-clr-background-accent">
                  <Mark isThere={here} />
                </td>
                <td>
                  <Mark isThere={there} />
                </td>
              </tr>
            ))}
          </tbody>
        </table>
        <Button kind="primary" size="large" onClick={onBegin}>
          {translate("Begin")}
        </Button>
      </div>
    </main>
  );
}

/**
 * The icon is all that a cell contains, so its label has to carry the answer for screen readers.
 */
function Mark({ isThere }: { isThere: boolean }): ReactElement {
  return (
    <span className="flex justify-center">
      {isThere ? (
        <CheckIcon size={20} aria-label={translate("Yes")} className="zq-clr-content-accent" />
      ) : (
        <MinusIcon size={20} aria-label={translate("No")} className="zq-clr-content-tertiary" />
      )}
    </span>
  );
}
