/*
 * Shows a popup with the scopes a card feature can be switched on for, and applies the one that is
 * chosen. FeatureScopes works out which scopes fit the line and reports a click through onChoose;
 * openFeatureScope then closes the popup, switches the feature on and takes that back if the
 * feature turns out to be impossible.
 */
import type { ReactElement } from "react";
import { titleOrUntitledAsyncReactive } from "#client/model/zib/title_with_references.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { closePopup, setPopupContent } from "#client/ui/popups/popup_hosts.ts";
import { type CardFeature, type FeatureScope, switchOff, switchOn } from "../../practice/card/card_features.ts";

/** Asks for which cards the feature is wanted, and switches it on for them. */
export function openFeatureScope(feature: CardFeature, zib: ZibObject): void {
  // The steps must keep this order, as the check comes after switching on and undoes it. Only an
  // explicit false undoes it: a feature without isPossible yields undefined and stays on.
  const choose = async (scope: FeatureScope) => {
    await closePopup();
    await switchOn(feature, zib, scope);
    // The system may take a while to say which voices it has.
    if ((await feature.isPossible?.()) === false) await switchOff(feature, zib);
  };
  setPopupContent(<FeatureScopes zib={zib} onChoose={(scope) => void choose(scope)} />, {
    title: feature.name,
    size: "sm",
  });
}

function FeatureScopes({ onChoose, zib }: { zib: ZibObject; onChoose(scope: FeatureScope): void }): ReactElement {
  const scopes = useReactive(
    () => {
      // A line that stands for no slot has no column, and one outside a document has no document.
      // Such a line is left with two choices, the card and all cards.
      const column = zib.getSlotThisRepresents();
      const document = zib.ancestorThatIsADocument();
      const all: ([FeatureScope, string] | false)[] = [
        ["card", translate("For this card")],
        !!column && ["column", translate("For the column “{{name}}”", { name: titleOrUntitledAsyncReactive(column) })],
        !!document && [
          "document",
          translate("For all cards in “{{name}}”", { name: titleOrUntitledAsyncReactive(document) }),
        ],
        ["all", translate("For all cards")],
      ];
      // The order from narrow to wide survives the filter, so the single card stays first.
      return all.filter((scope) => scope !== false);
    },
    [zib],
    "featureScopes",
  );
  // The first button takes the focus, which makes the narrowest scope the one at hand for the
  // keyboard.
  return (
    <div className="flex flex-col gap-2">
      {scopes.map(([scope, label], i) => (
        <Button key={scope} size="large" autoFocus={i === 0} className="justify-start!" onClick={() => onChoose(scope)}>
          <span className="truncate">{label}</span>
        </Button>
      ))}
    </div>
  );
}
