interface Point {
  x: number;
  y: number;
}

/** The way from an entry to its panel. It may lead over other entries, which must not open theirs. */
export class HoverSafeArea {
  private readonly corners: readonly Point[];

  /** The panel stands to the right of the entries. */
  constructor(
    private readonly origin: Point,
    panel: Pick<DOMRect, "left" | "top" | "bottom">,
  ) {
    this.corners = [origin, { x: panel.left, y: panel.top }, { x: panel.left, y: panel.bottom }];
  }

  /** Whether somebody at this point is still on the way: inside, and going sideways rather than up or down. */
  holds(point: Point): boolean {
    const { origin } = this;
    const isSideways = Math.abs(point.x - origin.x) >= Math.abs(point.y - origin.y);
    return isSideways && isInPolygon(point, this.corners);
  }
}

/** Counts how many edges lie to the right of the point. */
function isInPolygon({ x, y }: Point, corners: readonly Point[]): boolean {
  let isInside = false;
  for (const [i, a] of corners.entries()) {
    const b = corners.at(i - 1)!;
    const isCrossed = a.y > y !== b.y > y && x < a.x + ((y - a.y) / (b.y - a.y)) * (b.x - a.x);
    if (isCrossed) isInside = !isInside;
  }
  return isInside;
}
