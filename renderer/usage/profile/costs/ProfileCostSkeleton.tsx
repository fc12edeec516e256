/*
 * Draws placeholders in the shape of the cost page while its data loads: header, main figure with
 * chart, six tiles and a second group of three.
 */
import { ContentSurface } from '../../../shell/frame/ContentSurface.tsx'
import { Skeleton } from '../Skeleton.tsx'

export function ProfileCostSkeleton() {
  // The index can serve as the key because the tiles are fixed in number and never change order.
  const tiles = (count: number, className: string) => (
    <div className={`grid gap-2 ${className}`}>
      {Array.from({ length: count }, (_, tile) => (
        <ContentSurface key={tile} className="space-y-2.5 px-3 py-3">
          <Skeleton className="h-3 w-16" />
          <Skeleton className="h-5 w-20" />
        </ContentSurface>
      ))}
    </div>
  )
  // The column classes of the main surface and the six tiles repeat those in ProfileCostView.
  // Change them together, or the layout jumps once the data arrives.
  return (
    <div data-testid="profile-cost-skeleton" className="flex flex-col gap-6">
      <div className="flex items-center justify-between">
        <div className="space-y-2">
          <Skeleton className="h-4 w-28" />
          <Skeleton className="h-3 w-44" />
        </div>
        <Skeleton className="h-7 w-24" />
      </div>
      <ContentSurface className="grid gap-6 p-4 @min-[640px]:grid-cols-[1fr_2fr]">
        <div className="space-y-3">
          <Skeleton className="h-3 w-20" />
          <Skeleton className="h-9 w-32" />
        </div>
        <Skeleton className="h-44 w-full" />
      </ContentSurface>
      <div className="space-y-2">
        <Skeleton className="h-4 w-24" />
        {tiles(6, 'grid-cols-2 @min-[480px]:grid-cols-3 @min-[880px]:grid-cols-6')}
      </div>
      <div className="space-y-2">
        <Skeleton className="h-4 w-24" />
        {tiles(3, '@min-[480px]:grid-cols-2 @min-[800px]:grid-cols-3')}
      </div>
    </div>
  )
}
