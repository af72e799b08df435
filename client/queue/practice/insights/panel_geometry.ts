/** Where the panel below a card stands in what scrolls. */
export interface InsightPanelGeometry {
  readableViewportHeight: number;
  /** So much of the panel is seen that the way leads back to the card. */
  hasReachedReturnBreakpoint: boolean;
  panelTopScroll: number;
  /** How much of it is seen below the card. */
  restingInsightPeekHeight: number;
}

interface Box {
  top: number;
  height: number;
}

const GAP = 16;
const PEEK = 100;

export function computeInsightPanelGeometry(
  container: Box & { scrollTop: number },
  panel: Box,
  /** What stands over the lower end of both. */
  controlsHeight: number,
): InsightPanelGeometry {
  const bottomInset = (Number.isFinite(controlsHeight) ? controlsHeight : 0) + GAP;
  const readableViewportHeight = Math.max(0, container.height - bottomInset);
  const panelHeight = Math.max(1, panel.height - bottomInset);
  const distance = panel.top - container.top;
  const visible = Math.min(readableViewportHeight, distance + panelHeight) - Math.max(0, distance);
  return {
    readableViewportHeight,
    hasReachedReturnBreakpoint: visible >= panelHeight / 2 || distance <= GAP + 1,
    panelTopScroll: container.scrollTop + distance,
    restingInsightPeekHeight: Math.min(panelHeight, PEEK),
  };
}

/** To the panel, or from there back to the card, which leaves a little of the panel in sight. */
export function nextInsightScroll(geometry: InsightPanelGeometry, isCardAtTop: boolean): number {
  const { hasReachedReturnBreakpoint, panelTopScroll, readableViewportHeight, restingInsightPeekHeight } = geometry;
  if (!hasReachedReturnBreakpoint) return panelTopScroll - GAP;
  return isCardAtTop ? 0 : Math.max(0, panelTopScroll - readableViewportHeight + restingInsightPeekHeight);
}
