/*
 * Decides what an account meets at the start: the interactive introduction, the one about notes,
 * or its notes at once. FirstSteps calls open, which waits for the synced settings, reads where
 * the survey was skipped, counts experiments and asks whether the first steps are wanted. Until
 * that settles a spinner shows; a failure gives a panel with a retry, and an empty result opens
 * the notes. Should the first steps end while the page is up, it leaves for the notes as well.
 */
import { type ReactElement, useEffect, useState } from "react";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { Accounts } from "#client/settings/account/accounts.ts";
import { type ExperimentKey, ExperimentKeys } from "#client/settings/experiments/experiment_keys.ts";
import { isInExperiment } from "#client/settings/experiments/experiments.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { UserDataStoreUtils } from "#client/settings/user_data_store.ts";
import { SettingSyncType } from "#client/storage/documents/settings_stores.ts";
import { surroundings } from "#client/storage/locks/needs.ts";
import { CenteredSpinner } from "#client/ui/controls/spinner.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { FailurePanel, OnboardingStepBoundary } from "./failure_panel.tsx";
import { InteractiveOnboarding } from "./interactive/interactive_onboarding.tsx";
import { skipOnboarding } from "./leaving.ts";
import { firstSteps } from "./needs.ts";
import { NotesOnboarding } from "./notes_flow/notes_onboarding.tsx";
import { OnboardingPageFrame } from "./page_frame.tsx";
import { onboardingDec2025SkippedAtPage } from "./survey.ts";

/** What a new account meets first. Whoever doesn't want it, or has notes, is with the notes at once. */
export function WelcomePage({ attempt }: { attempt: number }): ReactElement {
  // Part of the key below, as is attempt. When either changes, React drops the old FirstSteps with
  // its state, and loading starts over.
  const userId = useReactive(() => Accounts.userId(), [], "userId");
  // Another account begins anew.
  return <FirstSteps key={`${userId} ${attempt}`} />;
}

/**
 * The two shapes are told apart by which key they have. A null page is a valid result and means
 * that none is stored.
 */
type Opened = { skippedAtPage: string | null } | { error: unknown };

function FirstSteps(): ReactElement | null {
  // Undefined as long as open has not settled, which is what shows the spinner.
  const [opened, setOpened] = useState<Opened>();
  useEffect(() => {
    // The component may be gone before open settles. The cleanup clears this flag, so that a late
    // result neither sets state nor sends somebody to the notes from elsewhere.
    let isHere = true;
    open().then(
      (result) => {
        if (isHere && result) setOpened(result);
        else if (isHere) firstSteps().openNotes();
      },
      (error) => isHere && setOpened({ error }),
    );
    return () => {
      isHere = false;
    };
  }, []);
  const areOver = useReactive(() => firstSteps().areOver(), [], "areFirstStepsOver");
  // A stored page keeps the person here although the steps are over: with "quotes" stored,
  // NotesOnboarding still shows, while null leads to the notes. A failed load doesn't count as
  // leaving, so its panel stays.
  const isLeaving = areOver && opened !== undefined && "skippedAtPage" in opened && !opened.skippedAtPage;
  useEffect(() => {
    // Navigation is a side effect and has to wait for the effect; the render itself only returns
    // nothing.
    if (isLeaving) firstSteps().openNotes();
  }, [isLeaving]);

  // skipOnboarding takes a page as its argument, so the wrapper keeps out whatever the callers
  // pass.
  const skip = () => skipOnboarding();
  // Has to come after all hooks, whose number and order must be the same in each render.
  if (isLeaving) return null;
  if (!opened) {
    return (
      <OnboardingPageFrame onSkip={skip}>
        <CenteredSpinner />
      </OnboardingPageFrame>
    );
  }
  const skipLabel = translate("Skip onboarding");
  if ("error" in opened) {
    return (
      <OnboardingPageFrame onSkip={skip}>
        <FailurePanel
          context={{ step: "loading", source: "load" }}
          error={opened.error}
          onRetry={() => surroundings().reloadPage("interactiveOnboardingLoadRetry")}
          onSkip={skip}
          skipLabel={skipLabel}
        />
      </OnboardingPageFrame>
    );
  }
  return (
    <OnboardingStepBoundary step="loading" onSkip={skip} skipLabel={skipLabel}>
      {opened.skippedAtPage === "quotes" ? <NotesOnboarding /> : <InteractiveOnboarding />}
    </OnboardingStepBoundary>
  );
}

/** Nothing for who should be with their notes. */
async function open(): Promise<Opened | undefined> {
  // The reads below come after the synced settings are there; earlier they could miss what another
  // device has stored.
  await UserDataStoreUtils.waitUntilLoaded({ stores: [SettingSyncType.Sync] });
  // One reading without a subscription: a later change doesn't run open again.
  const skippedAtPage = Tracker.nonreactive(() => onboardingDec2025SkippedAtPage.get());
  recordExperiments();
  return (await firstSteps().areWanted()) ? { skippedAtPage } : undefined;
}

const {
  Dec2025OnboardingExperiment4TabToAddDelimiter,
  Dec2025OnboardingExperiment5Streamlined,
  Feb2026OnboardingExperiment1AllPDF,
  Jan2026OnboardingExperiment2Video,
  Jan2026OnboardingExperiment3LongerSurvey,
  Jan2026OnboardingExperiment4ClozeCards,
} = ExperimentKeys;

/** Each is counted once when any of its trials applies. */
const countedExperiments: readonly [event: ExperimentKey, trials: readonly ExperimentKey[]][] = [
  [Dec2025OnboardingExperiment4TabToAddDelimiter, [Dec2025OnboardingExperiment4TabToAddDelimiter]],
  [
    Dec2025OnboardingExperiment5Streamlined,
    [
      Dec2025OnboardingExperiment5Streamlined,
      Jan2026OnboardingExperiment3LongerSurvey,
      Feb2026OnboardingExperiment1AllPDF,
      Jan2026OnboardingExperiment4ClozeCards,
    ],
  ],
  [Jan2026OnboardingExperiment2Video, [Jan2026OnboardingExperiment2Video]],
];

function recordExperiments(): void {
  for (const [event, trials] of countedExperiments) {
    // An account that is only in Jan2026OnboardingExperiment4ClozeCards is recorded under
    // Dec2025OnboardingExperiment5Streamlined. An account in several trials of that row still
    // gives one record, as some stops at the first match. Nothing waits for the recording.
    if (Tracker.nonreactive(() => trials.some((key) => isInExperiment(key)))) void recordUsage(event);
  }
}
