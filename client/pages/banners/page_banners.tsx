/*
 * Stacks the page-wide strips in one fragment, so they add no wrapper element to the layout. The
 * first six stand outside NoticesProvider and don't depend on it. The others are its children, so
 * a strip moved across that boundary changes whether it shares the turns.
 */
import type { ReactElement } from "react";
import { lazyComponent } from "#client/ui/controls/lazy_component.ts";
import { NoticesProvider } from "#client/ui/controls/one_notice.tsx";
import { RefusedWritesNotice } from "#client/window/trouble/refused_writes_notice.tsx";
import { backendBaseUrl } from "#libs/shared/env.ts";
import { ClockMovedBackBanner, DateOverrideBanner, SyncClockBanner } from "./clock_banners.tsx";
import { FsrsUpgradeBanner } from "./fsrs_upgrade.tsx";
import { LiveCallBanner } from "./live_call_banner.tsx";
import { MissingKnowledgeBaseBanner } from "./missing_knowledge_base_banner.tsx";
import { GlobalMessageBanner, QuestionBankInvitation, UpdateBanner } from "./news_banners.tsx";

/**
 * The dynamic import keeps the code of the guest strip out of this module. It is rendered only
 * where a backend URL is set.
 */
const GuestBanner = lazyComponent(async () => (await import("./guest_banner.tsx")).GuestBanner, null);

/** Strips above the screen for what concerns all of it. Trouble always shows; news take their turns. */
export function PageBanners(): ReactElement {
  return (
    <>
      <RefusedWritesNotice />
      <MissingKnowledgeBaseBanner />
      <SyncClockBanner />
      <ClockMovedBackBanner />
      <DateOverrideBanner />
      <GlobalMessageBanner />
      <NoticesProvider>
        <LiveCallBanner />
        <FsrsUpgradeBanner />
        <UpdateBanner />
        <QuestionBankInvitation />
        {backendBaseUrl && <GuestBanner />}
      </NoticesProvider>
    </>
  );
}
