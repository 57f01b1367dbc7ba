import { ref } from 'vue'

/** Rises when settings or business data changed elsewhere; pages that are kept alive reload. */
export const refreshKey = ref(0)

export function raiseRefreshKey(): void {
  refreshKey.value += 1
}
