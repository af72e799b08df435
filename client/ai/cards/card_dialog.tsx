/*
 * Shows a dialog in two steps: settings first, then the cards as they are written. The chosen
 * parts of the text and the stored options go into one CardRun, whose reactive results drive both
 * the source text and the list of cards. The run lives as long as the mounted dialog, so going
 * back to the settings keeps what was written, and unmounting stops it. Generating is open only
 * while no obstacle stands: a part is chosen, a kind of card is on, and the size check accepts the
 * choice.
 */
import { type ReactElement, useEffect, useMemo, useState } from "react";
import type { AboutNotes } from "#client/ai_calls/calls/may_use_ai.ts";
import { getAiModelLabel } from "#client/ai_calls/models/model_choice.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { translate } from "#client/runtime/translate.ts";
import { getDisabledAiFeatureMessage } from "#client/settings/ai_feature_tree.ts";
import { AiFeature, enableAIFeatures, isMagicCopyPasteEnabled } from "#client/settings/ai_features.ts";
import { getAiFeatureNoticeToastOptions } from "#client/ui/controls/ai_feature_notice.tsx";
import { Button, IconButton } from "#client/ui/controls/button.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { ArrowLeftIcon, CloseIcon } from "#client/ui/icons/icons.ts";
import { closePopup, PopupHostId } from "#client/ui/popups/popup_hosts.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { sourceSummaries } from "../needs.ts";
import { cardKinds, featureOf, getCardOptions } from "./card_options.ts";
import { WrittenResults } from "./card_results.tsx";
import { CardRun, type CardSection, smallestParts } from "./card_run.ts";
import { CardSettings, summaryOf } from "./card_settings.tsx";
import type { CardPlace } from "./save_cards.ts";
import { checkSectionSizes, type SectionSizeCheck } from "./section_sizes.ts";
import { SourceText } from "./source_of_cards.tsx";

export interface CardDialogProps {
  /** Above the text. */
  title: string;
  /**
   * May be nested; only the parts without children can get cards. Pass the same array between
   * renders: a new one gives a new list of parts, which makes the effect with keepFor forget the
   * kept cards and start over.
   */
  sections: readonly CardSection[];
  place: CardPlace;
  /** The PDF, page or document that the text comes from. */
  source: ZibObject;
}

const { AI_GENERATION } = PopupHostId;
const close = () => closePopup(false, false, AI_GENERATION);

/** Makes flashcards of a text: first how they are to be, then the cards as they come, of which people keep some. */
export function CardDialog({ title, sections, place, source }: CardDialogProps): ReactElement | null {
  const options = useReactive(getCardOptions, [], "cardOptions");
  // getCardOptions has already turned a quiz that is not allowed into flashcards, so the check
  // below is then made for the flashcard feature.
  const feature = featureOf(options.genMode);
  const isEnabled = useReactive(
    () => (feature === AiFeature.MagicCopyPasteFlashcards ? isMagicCopyPasteEnabled() : enableAIFeatures(feature)),
    [feature],
    "AICardGenerationDialog.generationFeatureEnabled",
  );
  // The chosen set, the results and the written marks all compare parts by identity, so these must
  // stay the same objects from render to render.
  const parts = useMemo(() => smallestParts(sections), [sections]);
  // Of a book people want a chapter or two.
  const [chosen, setChosen] = useState<ReadonlySet<CardSection>>(() => new Set(parts.length > 1 ? [] : parts));
  // The run takes the value of the first render only, while the list of results gets the current
  // one.
  const about = useMemo((): AboutNotes => [source, place.parent], [source, place.parent]);
  // Held in state and not in a memo: React may drop the value of a memo, and with it the results
  // and the calls under way.
  const [run] = useState(() => new CardRun(about));
  const results = run.results.useHook();
  const [isSettingUp, setSettingUp] = useState(true);
  // The sentence behind the card that is pointed at. It goes from the list of cards to the source
  // text, and is undefined when there is none.
  const [pointedAt, setPointedAt] = useState<string>();

  // Also runs when the feature is switched off while the dialog is open. The toast and the closing
  // are side effects, so they can't happen during rendering.
  useEffect(() => {
    if (isEnabled) return;
    toast.info(getDisabledAiFeatureMessage(feature), getAiFeatureNoticeToastOptions(feature));
    void close();
  }, [isEnabled, feature]);
  // Without this, calls to the model would go on after the dialog has gone.
  useEffect(() => () => run.stop(), [run]);
  // The cleanup that keepFor returns deletes the kept cards, so closing the dialog throws them
  // away. When the page itself ends, no cleanup runs, and the next dialog for this source finds
  // them.
  useEffect(() => run.keepFor(`${source.owner}:${source._id}`, parts), [run, source, parts]);

  const { genMode, levelOfDetail, model } = options;
  // A quiz has no size to check here. The dependencies are single fields, so changing another
  // option, such as the instructions, does not check the sizes again.
  const size = useMemo(
    () => (genMode === "quiz" ? undefined : checkSectionSizes([...chosen], levelOfDetail, model)),
    [chosen, genMode, levelOfDetail, model],
  );

  // Stands after the hooks, because React needs the same hooks in the same order at each render.
  if (!isEnabled) return null;
  const hasKind = options.genMode === "quiz" || cardKinds().some(({ kind }) => options[kind]);
  // The first reason that applies is the one shown. With nothing in the way this is false or
  // undefined, so the button turns it into a boolean.
  const obstacle =
    chosen.size === 0
      ? translate("Choose a part of the text.")
      : hasKind
        ? size && size.status !== "ok" && adviceFor(size)
        : translate("Choose a kind of card.");
  // A part counts as written once one of its results has a group. One that failed or was stopped
  // before its first card stays unmarked.
  const written = new Set(results.flatMap(({ groups, part }) => (groups.length > 0 ? [part] : [])));
  const generate = () => {
    // Who learns from a source wants to know what is in it.
    sourceSummaries().request(source._id);
    // Filtering parts keeps the order of the text, whatever the order of choosing: if the third
    // and then the first were chosen, the first is written first. The options go along as they are
    // now, so later changes to the settings leave this run alone.
    run.write(
      parts.filter((part) => chosen.has(part)),
      options,
    );
    // They have their cards. Who comes back for more wants those of other parts.
    if (parts.length > 1) setChosen(new Set());
    setSettingUp(false);
  };
  return (
    <div className="flex h-full flex-col">
      <div className="flex min-h-0 flex-1 max-[900px]:flex-col">
        <SourceText
          title={title}
          sections={isSettingUp ? sections : parts.filter((part) => results.some((result) => result.part === part))}
          chosen={chosen}
          written={written}
          onChoose={isSettingUp ? setChosen : undefined}
          pointedAt={pointedAt}
        />
        <div className="flex min-h-0 min-w-0 flex-1 flex-col">
          <header className="flex items-center gap-2 px-6 pt-4 pb-2">
            {!isSettingUp && (
              <IconButton
                icon={ArrowLeftIcon}
                label={translate("Back to settings")}
                className="-ms-2"
                onClick={() => setSettingUp(true)}
              />
            )}
            <h2 className="flex-1 font-semibold text-md">{translate("Flashcards")}</h2>
            <IconButton
              icon={CloseIcon}
              label={translate("Close")}
              onClick={() => void closePopup(true, true, AI_GENERATION)}
            />
          </header>
          {results.length > 0 && (
            // Also while it is hidden: it knows which cards somebody has left out.
            <div className={isSettingUp ? "hidden" : "contents"}>
              <WrittenResults
                run={run}
                place={place}
                source={source}
                about={about}
                options={options}
                onPoint={setPointedAt}
              />
            </div>
          )}
          {isSettingUp && (
            <>
              <div className="min-h-0 flex-1 overflow-y-auto px-6 py-2">
                <CardSettings options={options} isPdf={source.hasPowerup(BuiltInPowerupCode.UploadedFile)} />
              </div>
              <footer className="flex h-16 shrink-0 items-center justify-end gap-2 border-t px-6">
                {obstacle && (
                  <p role="alert" className="flex-1 text-ui zq-clr-content-secondary">
                    {obstacle}
                  </p>
                )}
                {results.length > 0 && (
                  <Button onClick={() => setSettingUp(false)}>{translate("Show the cards")}</Button>
                )}
                <Button kind="primary" data-autofocus disabled={Boolean(obstacle)} onClick={generate}>
                  {translate("Generate")}
                </Button>
              </footer>
            </>
          )}
        </div>
      </div>
      <span className="absolute bottom-0 left-0 w-[400px] truncate px-6 text-ui leading-[64px] zq-clr-content-secondary max-[900px]:hidden">
        {summaryOf(options)}
      </span>
    </div>
  );
}

/**
 * Called only for a status other than "ok". Just the first section that is too long is named, even
 * if there are several.
 */
function adviceFor({ status, alternativeModels, tooLongSections }: SectionSizeCheck): string {
  const texts = { title: tooLongSections[0], models: alternativeModels.map(getAiModelLabel).join(", ") };
  return status === "switch-model"
    ? translate("“{{title}}” has too many cards for this model. Choose one of these: {{models}}", texts)
    : translate("“{{title}}” is too long for so many cards. Choose fewer cards, or a shorter text.", texts);
}
