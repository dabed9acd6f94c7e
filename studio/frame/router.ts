import { createRouter, createWebHistory, type Router, type RouterHistory } from 'vue-router'
import NotBuilt from './NotBuilt.vue'
import NotFound404 from './NotFound404.vue'
import { routeGuard } from './route-guard'
import { createRoutes, type Pages } from './routes'

const ownPages: Pages = {
  AccessTokenHandler: () => import('./sign-in/AccessTokenHandler.vue'),
  NotFound404,
}

export function createStudioRouter(pages: Pages, history: RouterHistory = createWebHistory('/')): Router {
  const router = createRouter({
    history,
    routes: createRoutes({ ...ownPages, ...pages }, NotBuilt),
  })
  router.beforeEach(routeGuard)
  return router
}
