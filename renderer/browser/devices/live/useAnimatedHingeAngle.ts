/*
 * Moves the drawn angle to a new target over 420 ms, one animation frame at a time. The ref keeps
 * the last angle shown, so a target that changes midway continues from there.
 */
import { useEffect, useRef, useState } from 'react'

const DURATION_MS = 420

/**
 * Returns the hinge angle to draw. It follows the slider immediately while the user drags it, and is animated
 * otherwise.
 */
export function useAnimatedHingeAngle(target: number | undefined, isDragging: boolean): number | undefined {
  const [drawn, setDrawn] = useState(target)
  const latest = useRef(target)

  useEffect(() => {
    const show = (angle: number | undefined) => {
      latest.current = angle
      setDrawn(angle)
    }
    const start = latest.current
    const jumps =
      isDragging ||
      target === undefined ||
      start === undefined ||
      matchMedia('(prefers-reduced-motion: reduce)').matches
    if (jumps || start === target) return show(target)

    const begun = performance.now()
    let frame = requestAnimationFrame(function step(now) {
      const part = Math.min(1, Math.max(0, (now - begun) / DURATION_MS))
      // Cubic ease-out, fast at first: halfway through the time, 1 - 0.5 ** 3 = 0.875, so a move
      // from 0 to 80 draws 70.
      show(start + (target - start) * (1 - (1 - part) ** 3))
      if (part < 1) frame = requestAnimationFrame(step)
    })
    return () => cancelAnimationFrame(frame)
  }, [target, isDragging])

  return isDragging ? target : drawn
}
