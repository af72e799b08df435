/*
 * Shows a choice of features beside a place to drop a file or paste a link, either in a popup or
 * within a page. Choosing a feature changes just the heading and the layout; the upload is the
 * same for each. Beginning holds one state that both ways in share: a check first, then a busy
 * state, then success or a failure shown where it arose. While one source is being taken, the
 * other way in is shut.
 */
import { type ClipboardEvent, type ReactElement, useState } from "react";
import { asWebAddress } from "#client/reader/sources/address_source.ts";
import { ArticleError, messageOfFailure } from "#client/reader/web/article_errors.ts";
import { translate } from "#client/runtime/translate.ts";
import { messageOf } from "#client/runtime/values/message_of.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { FileDrop } from "#client/ui/controls/file_drop.tsx";
import { Spinner } from "#client/ui/controls/spinner.tsx";
import { TextField } from "#client/ui/controls/text_field.tsx";
import {
  ChevronLeftIcon,
  CircleAlertIcon,
  HighlightIcon,
  LayersIcon,
  NotesIcon,
  SidebarSearchIcon,
  WebsiteIcon,
} from "#client/ui/icons/icons.ts";
import type { Icon } from "#client/ui/icons/make_icon.tsx";
import { closePopup, isComponentShownInPopup, setPopupContent } from "#client/ui/popups/popup_hosts.ts";
import { importedFileKinds } from "#client/ui/registries/imported_file_kinds.ts";
import { learnFromAddress, learnFromFile, reasonAgainstLearningFrom } from "./start_learning.ts";

/** For somebody who has no notes yet, but something to learn. */
export function openHomePageUpload(): void {
  // Either way of closing leaves a started upload running, since nothing here cancels it; finish
  // deals with that.
  setPopupContent(<HomePageUpload />, {
    title: translate("Learn from a PDF or a link"),
    size: "lg",
    allowClickOutsideToCancel: true,
    allowCloseButtonToCancel: true,
  });
}

interface Feature {
  title: string;
  description: string;
  icon: Icon;
}

/**
 * A function, so that the titles are translated at each render and not once when the module loads.
 * The title also serves as the key of its card, so no two may be alike.
 */
const features = (): Feature[] => [
  {
    title: translate("Flashcards"),
    description: translate("Select a sentence, and be asked for it before you forget it."),
    icon: LayersIcon,
  },
  {
    title: translate("Highlights"),
    description: translate("Each becomes a note that leads back to its page."),
    icon: HighlightIcon,
  },
  {
    title: translate("Notes beside the page"),
    description: translate("Write while you read, line by line."),
    icon: NotesIcon,
  },
  {
    title: translate("Search"),
    description: translate("Find a passage again, years later."),
    icon: SidebarSearchIcon,
  },
];

/** Takes a file or a link, and begins to learn from it. */
export function HomePageUpload(): ReactElement {
  // Undefined shows all features. Beginning keeps its place among its siblings in both layouts, so
  // React keeps its state: a typed address or a running upload survives the change.
  const [chosen, setChosen] = useState<Feature>();
  return (
    <div className={`grid gap-8 text-start ${chosen ? "" : "grid-cols-2 max-md:grid-cols-1"}`}>
      {!chosen && (
        <div className="flex flex-col gap-4">
          <h2 className="font-bold text-2xl leading-tight">
            {translate("Upload a PDF.")}
            <br />
            {translate("Master Study Materials.")}
          </h2>
          <div className="grid flex-1 grid-cols-2 gap-2">
            {features().map((feature) => (
              <FeatureCard key={feature.title} feature={feature} onChoose={setChosen} />
            ))}
          </div>
        </div>
      )}
      <div className="flex flex-col gap-3">
        {chosen ? (
          <>
            <Button
              kind="quiet"
              size="small"
              startEnhancer={ChevronLeftIcon}
              className="self-start"
              onClick={() => setChosen(undefined)}
            >
              {translate("Back to all features")}
            </Button>
            <h3 className="font-semibold text-lg">
              {translate("Upload a PDF to get <feature>{{featureName}}</feature>", {
                featureName: chosen.title,
                // The name of this function must match the tag in the text, which decides where
                // the accented name stands in the sentence.
                feature: (name: string) => (
                  <span key="feature" className="zq-clr-content-accent">
                    {name}
                  </span>
                ),
              })}
            </h3>
          </>
        ) : (
          <h3 className="font-semibold text-lg">{translate("Start learning in seconds")}</h3>
        )}
        <Beginning />
      </div>
    </div>
  );
}

function FeatureCard({ feature, onChoose }: { feature: Feature; onChoose(feature: Feature): void }): ReactElement {
  const { title, description, icon: FeatureIcon } = feature;
  return (
    <button
      type="button"
      className="flex flex-col gap-1 rounded-md border p-3 text-start text-ui transition-colors hover:zq-clr-border-accent"
      onClick={() => onChoose(feature)}
    >
      <FeatureIcon size={18} className="mb-1 zq-clr-content-accent" />
      <span className="font-semibold">{title}</span>
      <span className="text-sm zq-clr-content-secondary">{description}</span>
    </button>
  );
}

interface Failure {
  title: string;
  text: string;
}

/**
 * A failure is an object whose key says where it is shown: file in the drop area, link at the text
 * field. There is one state for both, so a new attempt replaces the failure of the other way in.
 */
type State = "ready" | "uploading" | "reading" | "success" | { file: Failure } | { link: Failure };

function Beginning(): ReactElement {
  const [state, setState] = useState<State>("ready");
  const [address, setAddress] = useState("");
  // Success counts as busy, so that nothing more is taken once a source has been learnt from.
  const isBusy = state === "uploading" || state === "reading" || state === "success";
  // Called inside the try of both ways in, so an error while closing also ends as a failure there.
  const finish = async () => {
    setState("success");
    // Somebody may have closed it meanwhile, and write in another one.
    if (isComponentShownInPopup(HomePageUpload)) await closePopup();
  };

  // Gets the first of the dropped files, or undefined for an empty list. The format is checked
  // before the state turns busy, so a refused file leaves both ways in open.
  const takeFile = async (file: File | undefined) => {
    if (!file || isBusy) return;
    const reason = reasonAgainstLearningFrom(file);
    if (reason) return setState({ file: { title: translate("Incorrect File Format!"), text: reason } });
    setState("uploading");
    try {
      if (await learnFromFile(file)) await finish();
      else setState("ready");
    } catch (error) {
      setState({ file: { title: translate("Something Went Wrong"), text: messageOf(error) } });
    }
  };
  const takeAddress = async (text: string) => {
    if (!text.trim() || isBusy) return;
    const url = asWebAddress(text);
    if (!url) {
      const hint = translate("We support YouTube videos, webpage links, and PDFs. Please check your link format.");
      return setState({ link: { title: translate("Incorrect Link Format!"), text: hint } });
    }
    setState("reading");
    try {
      await learnFromAddress(url);
      await finish();
    } catch (error) {
      // Just an ArticleError has a kind to explain. For other errors the reason is empty, and the
      // general hint takes its place.
      const reason = error instanceof ArticleError ? messageOfFailure(error.kind) : "";
      const hint = translate("We can't access this page. Please try another link.");
      setState({ link: { title: translate("Invalid Page!"), text: reason || hint } });
    }
  };
  const takePasted = (event: ClipboardEvent) => {
    const text = event.clipboardData.getData("text/plain").trim();
    // Text that is no address is left to the browser, which inserts it as usual, to be edited and
    // sent with Enter.
    if (!asWebAddress(text)) return;
    // Written by the browser, it would come after the beginning, as what somebody writes meanwhile.
    event.preventDefault();
    setAddress(text);
    // Gets the text itself, because address still holds the old value until the next render.
    void takeAddress(text);
  };

  // The endings of all kinds go into one list, so one kind with the endings a and b and another
  // with c give "a,b,c".
  const accept = importedFileKinds.all().flatMap(({ endings }) => endings);
  // The typeof check has to come first, as "in" throws on a string.
  const linkFailure = typeof state === "object" && "link" in state ? state.link : undefined;
  return (
    <>
      <FileDrop
        accept={accept.join()}
        data-test="import file input"
        className="min-h-52 px-6"
        onFiles={([file]) => void takeFile(file)}
      >
        <FileState state={state} />
      </FileDrop>
      <div className="text-center text-sm zq-clr-content-tertiary">{translate("or")}</div>
      <TextField
        icon={WebsiteIcon}
        aria-label={translate("Link")}
        placeholder={translate("Paste YouTube, PDF, or Website Link")}
        value={address}
        disabled={isBusy}
        endContent={state === "reading" && <Spinner size="small" />}
        error={
          linkFailure && (
            <>
              <strong>{linkFailure.title}</strong> {linkFailure.text}
            </>
          )
        }
        onChange={(typed) => {
          setAddress(typed);
          // Typing clears a link failure, but the failure of a file stays until the next attempt.
          if (linkFailure) setState("ready");
        }}
        onPaste={takePasted}
        onKeyDown={(event) => {
          // While text is being composed, as for Japanese, Enter confirms the characters and must
          // not send a half-written address.
          if (event.key === "Enter" && !event.nativeEvent.isComposing) void takeAddress(address);
        }}
      />
    </>
  );
}

/** Within the place for files. */
function FileState({ state }: { state: State }): ReactElement {
  if (state === "success") return <strong>{translate("Uploaded Successfully!")}</strong>;
  if (state === "uploading") {
    return (
      <span role="status" className="flex items-center gap-2">
        <Spinner size="small" />
        {translate("Processing Your File...")}
      </span>
    );
  }
  // Also shown while a link is read: the spinner for that is in the text field.
  return (
    <>
      {typeof state === "object" && "file" in state ? (
        <span role="alert" className="text-balance">
          <strong className="flex items-center justify-center gap-1.5 zq-clr-content-danger">
            <CircleAlertIcon size={16} />
            {state.file.title}
          </strong>
          {state.file.text}
        </span>
      ) : (
        translate("Drop your PDFs here or")
      )}
      <span className="rounded-sm border px-3 py-1 font-medium zq-clr-background-primary zq-clr-content-primary">
        {translate("Select the file")}
      </span>
    </>
  );
}
