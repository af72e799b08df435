import { type ReactElement, useEffect, useMemo, useRef, useState } from "react";
import { getAiModelLabel } from "#client/ai_calls/models/model_choice.ts";
import { RichTextViewer } from "#client/editor/line/rich_text_viewer.tsx";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { translate } from "#client/runtime/translate.ts";
import { getDisabledAiFeatureMessage } from "#client/settings/ai_feature_tree.ts";
import { AiFeature, isMagicCopyPasteEnabled } from "#client/settings/ai_features.ts";
import { getAiFeatureNoticeToastOptions } from "#client/ui/controls/ai_feature_notice.tsx";
import { Button, IconButton } from "#client/ui/controls/button.tsx";
import { Checkbox } from "#client/ui/controls/checkbox.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { CloseIcon } from "#client/ui/icons/icons.ts";
import { closePopup, PopupHostId } from "#client/ui/popups/popup_hosts.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { sourceSummaries } from "../needs.ts";
import { cardKinds, getCardOptions } from "./card_options.ts";
import { WrittenResults } from "./card_results.tsx";
import { CardRun, type CardSection } from "./card_run.ts";
import { CardSettings, summaryOf } from "./card_settings.tsx";
import { imageNumberOf, sourceSentencesOf } from "./generated_cards.ts";
import type { CardPlace } from "./save_cards.ts";
import { checkSectionSizes, type SectionSizeCheck } from "./section_sizes.ts";

export interface CardDialogProps {
  /** Above the text. */
  title: string;
  sections: readonly CardSection[];
  place: CardPlace;
  /** The PDF, page or document that the text comes from. */
  source: ZibObject;
}

const { AI_GENERATION } = PopupHostId;
const feature = AiFeature.MagicCopyPasteFlashcards;
const close = () => closePopup(false, false, AI_GENERATION);

/** Makes flashcards of a text: first how they are to be, then the cards as they come, of which people keep some. */
export function CardDialog({ title, sections, place, source }: CardDialogProps): ReactElement | null {
  const isEnabled = useReactive(isMagicCopyPasteEnabled, [], "AICardGenerationDialog.generationFeatureEnabled");
  const options = useReactive(getCardOptions, [], "cardOptions");
  const [chosen, setChosen] = useState<ReadonlySet<CardSection>>(() => new Set(sections));
  const [run, setRun] = useState<CardRun>();
  const about = useMemo(() => [source, place.parent], [source, place.parent]);
  const [pointedAt, setPointedAt] = useState<string>();

  useEffect(() => {
    if (isEnabled) return;
    toast.info(getDisabledAiFeatureMessage(feature), getAiFeatureNoticeToastOptions(feature));
    void close();
  }, [isEnabled]);
  useEffect(() => () => run?.stop(), [run]);

  const { genMode, levelOfDetail, model } = options;
  const size = useMemo(
    () => (genMode === "quiz" ? undefined : checkSectionSizes([...chosen], levelOfDetail, model)),
    [chosen, genMode, levelOfDetail, model],
  );

  if (!isEnabled) return null;
  const hasKind = options.genMode === "quiz" || cardKinds().some(({ kind }) => options[kind]);
  const obstacle =
    chosen.size === 0
      ? translate("Choose a part of the text.")
      : hasKind
        ? size && size.status !== "ok" && adviceFor(size)
        : translate("Choose a kind of card.");
  return (
    <div className="flex h-full flex-col">
      <div className="flex min-h-0 flex-1">
        <SourceText
          title={title}
          sections={sections}
          chosen={chosen}
          onChoose={run ? undefined : setChosen}
          pointedAt={pointedAt}
        />
        <div className="flex min-w-0 flex-1 flex-col">
          <header className="flex items-center justify-between px-6 pt-4 pb-2">
            <h2 className="font-semibold text-md">{translate("Flashcards")}</h2>
            <IconButton
              icon={CloseIcon}
              label={translate("Close")}
              onClick={() => void closePopup(true, true, AI_GENERATION)}
            />
          </header>
          {run ? (
            <WrittenResults
              run={run}
              place={place}
              source={source}
              about={about}
              options={options}
              onPoint={setPointedAt}
            />
          ) : (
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
                <Button
                  kind="primary"
                  data-autofocus
                  disabled={Boolean(obstacle)}
                  onClick={() => {
                    // Who learns from a source wants to know what is in it.
                    sourceSummaries().request(source._id);
                    setRun(
                      new CardRun(
                        sections.filter((section) => chosen.has(section)),
                        options,
                        about,
                      ),
                    );
                  }}
                >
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

function adviceFor({ status, alternativeModels, tooLongSections }: SectionSizeCheck): string {
  const texts = { title: tooLongSections[0], models: alternativeModels.map(getAiModelLabel).join(", ") };
  return status === "switch-model"
    ? translate("“{{title}}” has too many cards for this model. Choose one of these: {{models}}", texts)
    : translate("“{{title}}” is too long for so many cards. Choose fewer cards, or a shorter text.", texts);
}

interface ParagraphProps extends Pick<CardSection, "images" | "text"> {
  pointedAt?: string;
}

function Paragraph({ text, images, pointedAt }: ParagraphProps): ReactElement {
  const image = images?.[imageNumberOf(text) - 1];
  if (image) return <RichTextViewer className="mb-3" richText={[image]} />;
  return (
    <p className="mb-3 text-ui leading-relaxed zq-clr-content-secondary">
      {pointedAt && text.includes(pointedAt)
        ? sourceSentencesOf(text).map((sentence) =>
            sentence === pointedAt ? (
              <mark key={sentence} className="bg-transparent zq-clr-content-accent">
                {sentence}{" "}
              </mark>
            ) : (
              `${sentence} `
            ),
          )
        : text}
    </p>
  );
}

interface SourceTextProps {
  title: string;
  sections: readonly CardSection[];
  chosen: ReadonlySet<CardSection>;
  /** Missing once cards are being written. */
  onChoose?(chosen: ReadonlySet<CardSection>): void;
  /** The sentence of the card under the pointer. */
  pointedAt?: string;
}

function SourceText({ title, sections, chosen, onChoose, pointedAt }: SourceTextProps): ReactElement {
  const text = useRef<HTMLDivElement>(null);
  useEffect(() => {
    if (pointedAt) text.current?.querySelector("mark")?.scrollIntoView({ block: "nearest" });
  }, [pointedAt]);
  const shown = onChoose ? sections : sections.filter((section) => chosen.has(section));
  return (
    <aside className="flex w-[400px] shrink-0 flex-col border-r zq-clr-background-secondary max-[900px]:hidden">
      <h2 className="truncate px-6 pt-4 pb-2 font-semibold text-md">{title}</h2>
      <div ref={text} className="min-h-0 flex-1 select-text overflow-y-auto px-6 pb-6">
        {shown.map((section) => (
          <section key={section.title} className="mb-4">
            {sections.length > 1 && (
              <Checkbox
                className="mb-1 font-medium"
                label={section.title}
                checked={chosen.has(section)}
                disabled={!onChoose}
                onChange={(isChosen) => {
                  const others = [...chosen].filter((each) => each !== section);
                  onChoose?.(new Set(isChosen ? [...others, section] : others));
                }}
              />
            )}
            {section.text.split(/\n+/).map((paragraph, i) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: the text stays as it is
              <Paragraph key={i} text={paragraph} images={section.images} pointedAt={pointedAt} />
            ))}
          </section>
        ))}
      </div>
      <div className="h-16 shrink-0 border-t" />
    </aside>
  );
}
