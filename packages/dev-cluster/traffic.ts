/** What happens on a cluster without anybody at this machine: log lines, device reports, a colleague at work. */
export interface Traffic {
  /** Runs `act` again and again, `wait` milliseconds apart, while the cluster is not quiet. */
  every(wait: () => number, act: () => void): void
  quiet(on: boolean): void
}

export function createTraffic(): Traffic {
  const happenings: { wait: () => number; act: () => void; timer?: NodeJS.Timeout }[] = []
  let quiet = true

  function schedule(happening: (typeof happenings)[number]): void {
    clearTimeout(happening.timer)
    if (quiet) return
    happening.timer = setTimeout(() => {
      happening.act()
      schedule(happening)
    }, happening.wait())
  }

  return {
    every(wait, act) {
      const happening = { wait, act }
      happenings.push(happening)
      schedule(happening)
    },
    quiet(on) {
      quiet = on
      happenings.forEach(schedule)
    },
  }
}
