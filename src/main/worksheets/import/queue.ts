let lastTask: Promise<unknown> = Promise.resolve()

/**
 * One chain for the whole process: imports, month close and its cancellation never overlap. A task
 * starts once the one before it has settled, and keeps the operation scope of whoever queued it.
 */
export function enqueueSerialBusinessTask<Result>(
  task: () => Result | Promise<Result>,
): Promise<Result> {
  // `then` remembers the asynchronous context of this call, so the task runs in its caller's scope.
  const result = lastTask.then(task)
  lastTask = result.catch(() => {})
  return result
}
