/*
 * Lets the user search the image archive and hands the chosen image to onImage. ImageSearch first
 * asks for permission, and mounts Search, which sends the words, only once the setting is on.
 * Typed words become an Outcome, either images or a message, and the area below the field is drawn
 * from the words and that outcome. Choosing a preview remembers the image for the session and
 * passes on a copy with a display size.
 */
import { type ReactElement, useState } from "react";
import type { ImageElement } from "#client/records/rich_text.ts";
import { translate } from "#client/runtime/translate.ts";
import { FastSession } from "#client/settings/fast_session.ts";
import { NOT_FOR_UNDO } from "#client/settings/setting_definition.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { EmptyState } from "#client/ui/controls/empty_state.tsx";
import { CenteredSpinner } from "#client/ui/controls/spinner.tsx";
import { TextField } from "#client/ui/controls/text_field.tsx";
import { Tooltip } from "#client/ui/controls/tooltip.tsx";
import { holdingKeys } from "#client/ui/focus/held_keys.ts";
import { useSearchAfterTyping } from "#client/ui/hooks/use_search_after_typing.ts";
import { ImageTwoIcon, WikiCommonsIcon } from "#client/ui/icons/icons.ts";
import { type FoundImage, imageArchive, searchImageArchive } from "./image_archive.ts";
import { enableInternetImageSearch, lastSelectedImagePercent } from "./image_element.ts";

/** They are large, and would fill the window. */
const USUAL_PERCENT = 50;
const ROW_HEIGHT = 96;
/**
 * Limits in pixels for the width of a preview, so that very tall images can still be clicked and
 * very wide ones do not take up a whole row.
 */
const PREVIEW_WIDTH = { least: 64, most: 224 };

/**
 * A failure carries its text, already translated. A search that finds nothing is no failure but an
 * empty list.
 */
type Outcome = { found: FoundImage[] } | { failure: string };

interface ImageSearchProps {
  /** Offered while nothing has been searched for. */
  lastFound?: FoundImage;
  /**
   * Gets the found element with a percent added.
   */
  onImage(image: ImageElement): void;
  /** For who wants no search in the web. */
  onSkip(): void;
}

/** Finds images that everybody may use, in an open archive on the web. */
export function ImageSearch({ onSkip, ...search }: ImageSearchProps): ReactElement {
  // Read as a hook, so agreeing below changes the setting and brings up the search in place of the
  // question.
  const isAllowed = enableInternetImageSearch.useHook();
  if (isAllowed) return <Search {...search} />;
  const text = translate(
    "It is an open archive of images that everybody may use. The words that you search for are sent there, and nothing else.",
  );
  return (
    <EmptyState
      className="py-4!"
      icon={WikiCommonsIcon}
      title={translate("Search {{archive}}?", { archive: imageArchive.name })}
      action={
        <>
          {/* What is typed next belongs in the field that comes. */}
          <Button
            kind="primary"
            onClick={() => void holdingKeys(() => enableInternetImageSearch.set(true, NOT_FOR_UNDO))}
          >
            {translate("Search there")}
          </Button>
          <Button onClick={onSkip}>{translate("Skip")}</Button>
        </>
      }
    >
      {text}
    </EmptyState>
  );
}

function Search({ lastFound, onImage }: Omit<ImageSearchProps, "onSkip">): ReactElement {
  const [text, setText] = useState("");
  // Has no meaning of its own. Raising it changes the dependencies of the search, so the same
  // words are sent again after a failure.
  const [attempt, setAttempt] = useState(0);
  const words = text.trim();
  // Blank text gives no search at all, and the beginning is shown instead.
  const search = words ? () => searchFor(words) : undefined;
  const [outcome] = useSearchAfterTyping<Outcome | undefined>(undefined, search, [words, attempt]);
  const choose = (found: FoundImage) => {
    // Remembered as it was found, without the percent, which is worked out anew at each choice.
    FastSession.lastUsedAutoSuggestedWikiImage.set(found);
    // The size last chosen in an image menu wins. If there is none yet, the image comes at 50
    // percent.
    onImage({ ...found.image, percent: lastSelectedImagePercent.getNonReactive() ?? USUAL_PERCENT });
  };
  return (
    <>
      <TextField
        autoFocus
        icon={ImageTwoIcon}
        aria-label={translate("Search Images")}
        placeholder={translate("Search Images")}
        value={text}
        onChange={setText}
      />
      {/* Always of one height: the popup would jump with every search. */}
      <div className="h-[304px] overflow-y-auto">
        {!words && <Beginning lastFound={lastFound} onChoose={choose} />}
        {words && !outcome && <CenteredSpinner label={translate("Searching…")} />}
        {outcome && "found" in outcome && <Results {...outcome} words={words} onChoose={choose} />}
        {outcome && "failure" in outcome && (
          <EmptyState
            title={outcome.failure}
            action={<Button onClick={() => setAttempt(attempt + 1)}>{translate("Try again")}</Button>}
          />
        )}
      </div>
    </>
  );
}

/**
 * Turns errors into an outcome instead of rejecting, so that Search can show them with a button to
 * try again.
 */
async function searchFor(words: string): Promise<Outcome> {
  try {
    return { found: await searchImageArchive(words) };
  } catch (error) {
    // Being offline is expected, so it gets its own message and no warning in the console. While
    // the browser counts as online, the archive itself is named as out of reach.
    if (!navigator.onLine) return { failure: translate("You're offline.") };
    console.warn("The image archive could not be searched", error);
    return { failure: translate("{{archive}} can't be reached.", { archive: imageArchive.name }) };
  }
}

interface Choice {
  onChoose(found: FoundImage): void;
}

/**
 * Shown while the field is empty: the image used last, if there is one, or else a word about the
 * archive.
 */
function Beginning({ lastFound, onChoose }: Choice & Pick<ImageSearchProps, "lastFound">): ReactElement {
  if (lastFound) {
    return (
      <>
        <p className="mb-2 text-sm zq-clr-content-tertiary">{translate("Used last")}</p>
        <Preview found={lastFound} onChoose={onChoose} />
      </>
    );
  }
  return (
    <EmptyState icon={WikiCommonsIcon} title={translate("Images that everybody may use")}>
      {translate("From {{archive}}. The menu of an image names its author and its license.", {
        archive: imageArchive.name,
      })}
    </EmptyState>
  );
}

function Results({ found, words, onChoose }: Choice & { found: FoundImage[]; words: string }): ReactElement {
  // The search went through but found nothing, so advice on the words is given instead of another
  // attempt.
  if (found.length === 0) {
    return (
      <EmptyState title={translate("No images for “{{words}}”", { words })}>
        {translate("Try fewer words, or English ones.")}
      </EmptyState>
    );
  }
  // The attribution address serves as the key of a preview, so it has to differ between the images
  // found.
  return (
    <div className="flex flex-wrap gap-2">
      {found.map((each) => (
        <Preview key={each.image.attributionUrl} found={each} onChoose={onChoose} />
      ))}
    </div>
  );
}

function Preview({ found, onChoose }: Choice & { found: FoundImage }): ReactElement {
  // Missing sides count as 1. With both missing, the preview is a square of 96 pixels.
  const { title, width = 1, height = 1, attributionLicenseSource, attributionLicenseName } = found.image;
  // Keeps the proportions at the fixed height: 800 by 600 gives 96 * 800 / 600 = 128. An image of
  // 3000 by 600 would need 480 and is held to 224, and one of 300 by 900 would need 32 and is
  // widened to 64. The picture fills the button, so its edges are cut off in those cases.
  const ownWidth = (ROW_HEIGHT * width) / height;
  return (
    <Tooltip label={[title, attributionLicenseSource, attributionLicenseName].filter(Boolean).join(" · ")}>
      <button
        type="button"
        className="overflow-hidden rounded-sm border outline-offset-1 zq-clr-background-tertiary hover:zq-clr-border-accent"
        style={{ height: ROW_HEIGHT, width: Math.min(PREVIEW_WIDTH.most, Math.max(PREVIEW_WIDTH.least, ownWidth)) }}
        onClick={() => onChoose(found)}
      >
        <img src={found.previewUrl} alt={title} referrerPolicy="no-referrer" className="h-full w-full object-cover" />
      </button>
    </Tooltip>
  );
}
